// The models that can be selected, and the groups in which they are shown.
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";

export interface ModelEntry {
  channelId: string;
  modelId: string;
  modelName: string;
  provider: string;
  /** A key of `MODEL_FAMILY_LABELS`. */
  family: string;
  /** A text about a discount, shown below the model. */
  discount?: string;
}

/** The order determines the order on the screen. */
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

/** Lists all enabled models of all enabled channels. */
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
