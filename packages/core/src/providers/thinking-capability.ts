// How a provider and its model are told to think, or not to, in the Anthropic protocol.
import type { ThinkingCapability } from "@velmora/shared/types/provider-adapter.ts";
import { resolveReasoningProfile } from "@velmora/shared/utils/models/reasoning-profiles.ts";

const PROVIDERS_WITHOUT_THINKING_FIELDS = [
  "kimi-api",
  "kimi-coding",
  "zhipu-coding",
  "zhipu-coding-team",
  "ark-coding-plan",
  "minimax",
  "qwen-token-plan",
  "qianfan-token-plan",
  "xiaomi-token-plan",
];

const MANUAL: ThinkingCapability = { mode: "manual-only", disableStrategy: "explicit-disabled" };

/** For Anthropic's own models, by the beginning of their id. */
const CLAUDE_MODELS: [prefix: string, capability: ThinkingCapability][] = [
  ["claude-mythos-preview", { mode: "adaptive-only", disableStrategy: "omit-field" }],
  ["claude-opus-4-7", { mode: "adaptive-only", disableStrategy: "explicit-disabled" }],
  ["claude-opus-4-6", { mode: "adaptive-preferred", disableStrategy: "explicit-disabled" }],
  ["claude-sonnet-5", { mode: "adaptive-preferred", disableStrategy: "explicit-disabled" }],
];

/** The first rule that fits decides: the model's profile, then its family, then the provider. */
export function detectThinkingCapability(providerType: string, modelId: string): ThinkingCapability {
  const id = modelId.toLowerCase();
  const hasPrefix = (prefix: string) => id === prefix || id.startsWith(`${prefix}-`);

  const profile = resolveReasoningProfile(modelId, "anthropic-messages");
  const encoding = profile?.encodings["anthropic-messages"];
  if (profile && encoding?.kind === "adaptive-effort") {
    const effort = encoding.effortMap[profile.defaultLevel] ?? undefined;
    return { mode: "adaptive-preferred", disableStrategy: "explicit-disabled", effort };
  }
  if (hasPrefix("deepseek-v4")) return { mode: "effort-based-max", disableStrategy: "explicit-disabled" };
  if (PROVIDERS_WITHOUT_THINKING_FIELDS.includes(providerType)) return { mode: "none", disableStrategy: "omit-field" };
  if (providerType !== "anthropic" && providerType !== "anthropic-compatible") return MANUAL;
  return CLAUDE_MODELS.find(([prefix]) => hasPrefix(prefix))?.[1] ?? MANUAL;
}
