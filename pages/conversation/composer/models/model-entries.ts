// The models that the person can choose from, and the groups in which the picker shows them.
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";

export interface ModelEntry {
  channelId: string;
  modelId: string;
  modelName: string;
  provider: string;
  /** A key of `MODEL_FAMILY_LABELS`. */
  family: string;
  /** Shown below the model. */
  discount?: string;
}

/** In the order in which the picker shows them. */
export const MODEL_FAMILY_LABELS: Record<string, string> = {
  gpt: "GPT",
  claude: "Claude",
  glm: "GLM",
  kimi: "Kimi",
  deepseek: "DeepSeek",
  qwen: "Qwen",
  gemini: "Gemini",
  other: "其他",
};

/** Every enabled model of every enabled connection. */
export function listEnabledModelEntries(channels: readonly ModelChannel[]): ModelEntry[] {
  return channels
    .filter((channel) => channel.enabled)
    .flatMap(({ id: channelId, provider, models, officialCloud }) =>
      models
        .filter((model) => model.enabled)
        .map(({ id: modelId, name }) => ({
          channelId,
          modelId,
          modelName: name || modelId,
          provider,
          family: getModelFamilyKey(modelId, officialCloud?.family),
          discount: officialCloud?.officialDiscount,
        })),
    );
}

function getModelFamilyKey(modelId: string, family = "other"): string {
  const key = family.toLowerCase();
  if (key !== "other") return Object.hasOwn(MODEL_FAMILY_LABELS, key) ? key : "other";
  return ["qwen", "gemini"].find((maker) => modelId.toLowerCase().startsWith(maker)) ?? "other";
}

export function matchesModelSearch({ modelName, modelId }: ModelEntry, search: string): boolean {
  return `${modelName} ${modelId}`.toLowerCase().includes(search.trim().toLowerCase());
}
