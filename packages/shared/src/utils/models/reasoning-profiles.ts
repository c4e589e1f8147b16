// Reasoning profiles: for the model families that need it, which reasoning levels a person may choose, how any level is
// brought onto them, and what the provider is sent for each. Models without a profile follow the model catalogue.
import type { ReasoningLevel } from "../../types/model-channel.ts";

/** All levels in ascending order; searches for the nearest level rely on it. */
export const PI_EXTENDED_THINKING_LEVELS: readonly ReasoningLevel[] = [
  "off",
  "minimal",
  "low",
  "medium",
  "high",
  "xhigh",
  "max",
];

export type ReasoningTransport = "anthropic-messages" | "openai-completions" | "openai-responses" | "other";

export type ReasoningEncodingKind =
  | "adaptive-effort"
  | "deepseek-output-effort"
  | "openai-reasoning-effort"
  | "zai-thinking-effort"
  | "zai-toggle"
  | "anthropic-manual";

/** The provider's value of a level. Null: not offered; a missing entry leaves the value to whoever writes the request. */
export type EffortMap = Partial<Record<ReasoningLevel, string | null>>;

export interface ReasoningEncoding {
  kind: ReasoningEncodingKind;
  effortMap: EffortMap;
}

export interface ReasoningProfile {
  id: string;
  levels: ReasoningLevel[];
  defaultLevel: ReasoningLevel;
  /** Brings a requested level, or none, onto one of `levels`. */
  normalize(level?: ReasoningLevel): ReasoningLevel;
  /** A profile serves only the transports that it has an encoding for. */
  encodings: Partial<Record<ReasoningTransport, ReasoningEncoding>>;
}

/** What each requested level becomes, in the order of `PI_EXTENDED_THINKING_LEVELS`. */
type LevelRow = [
  off: ReasoningLevel,
  minimal: ReasoningLevel,
  low: ReasoningLevel,
  medium: ReasoningLevel,
  high: ReasoningLevel,
  xhigh: ReasoningLevel,
  max: ReasoningLevel,
];

const DEEPSEEK_V4_LEVELS: LevelRow = ["off", "low", "low", "high", "high", "xhigh", "max"];
const K3_LEVELS: LevelRow = ["off", "low", "low", "high", "high", "max", "max"];
const GLM_52_LEVELS: LevelRow = ["off", "high", "high", "high", "high", "max", "max"];
const GLM_53_LEVELS: LevelRow = ["low", "low", "low", "high", "high", "max", "max"];
const OPENAI_STANDARD_LEVELS: LevelRow = ["off", "low", "low", "medium", "high", "xhigh", "xhigh"];
const OPENAI_MAX_LEVELS: LevelRow = ["off", "low", "low", "medium", "high", "xhigh", "max"];

const K3_EFFORT: EffortMap = {
  minimal: "low",
  low: "low",
  medium: "high",
  high: "high",
  xhigh: "max",
  max: "max",
};
const GLM_53_EFFORT: EffortMap = { low: "low", high: "high", max: "max" };
const GLM_52_EFFORT: EffortMap = { low: "high", medium: "high", high: "high", xhigh: "max", max: "max" };
const OPENAI_STANDARD_EFFORT: EffortMap = { off: "none", minimal: "low", xhigh: "xhigh" };
const OPENAI_MAX_EFFORT: EffortMap = { ...OPENAI_STANDARD_EFFORT, max: "max" };

export const DEEPSEEK_V4_FLASH_PROFILE = defineProfile("deepseek-v4-flash", "high", DEEPSEEK_V4_LEVELS, {
  "anthropic-messages": {
    kind: "deepseek-output-effort",
    effortMap: { minimal: null, low: "low", medium: null, high: "high", xhigh: "high", max: "max" },
  },
});

export const DEEPSEEK_V4_PRO_PROFILE = defineProfile("deepseek-v4-pro", "high", DEEPSEEK_V4_LEVELS, {
  "anthropic-messages": {
    kind: "deepseek-output-effort",
    effortMap: { minimal: null, low: "high", medium: null, high: "high", xhigh: "max", max: "max" },
  },
});

export const K3_PROFILE = defineProfile("kimi-k3", "high", K3_LEVELS, {
  "anthropic-messages": { kind: "adaptive-effort", effortMap: K3_EFFORT },
  "openai-completions": { kind: "openai-reasoning-effort", effortMap: K3_EFFORT },
});

export const GLM_53_PROFILE = defineProfile("glm-5.3", "max", GLM_53_LEVELS, {
  "anthropic-messages": { kind: "adaptive-effort", effortMap: GLM_53_EFFORT },
  "openai-completions": { kind: "zai-thinking-effort", effortMap: GLM_53_EFFORT },
});

export const GLM_52_PROFILE = defineProfile("glm-5.2", "high", GLM_52_LEVELS, {
  "anthropic-messages": { kind: "adaptive-effort", effortMap: { minimal: "high", ...GLM_52_EFFORT } },
  "openai-completions": { kind: "zai-thinking-effort", effortMap: { minimal: null, ...GLM_52_EFFORT } },
});

export const OPENAI_MAX_PROFILE = defineProfile("openai-reasoning-max", "high", OPENAI_MAX_LEVELS, {
  "openai-completions": { kind: "openai-reasoning-effort", effortMap: OPENAI_MAX_EFFORT },
  "openai-responses": { kind: "openai-reasoning-effort", effortMap: OPENAI_MAX_EFFORT },
});

export const OPENAI_STANDARD_PROFILE = defineProfile("openai-reasoning-standard", "high", OPENAI_STANDARD_LEVELS, {
  "openai-completions": { kind: "openai-reasoning-effort", effortMap: OPENAI_STANDARD_EFFORT },
  "openai-responses": { kind: "openai-reasoning-effort", effortMap: OPENAI_STANDARD_EFFORT },
});

interface ProfileRule {
  profile: ReasoningProfile;
  matches(modelId: string, transport: ReasoningTransport): boolean;
}

/** The first rule that matches decides, even when its profile then has no encoding for the transport. */
const PROFILE_RULES: ProfileRule[] = [
  { profile: DEEPSEEK_V4_FLASH_PROFILE, matches: (id) => /^deepseek-v4-flash(-|$)/.test(id) },
  { profile: DEEPSEEK_V4_PRO_PROFILE, matches: (id) => /^deepseek-v4-pro(-|$)/.test(id) },
  { profile: K3_PROFILE, matches: (id) => ["k3", "k3-256k", "kimi-k3"].includes(id) },
  { profile: GLM_53_PROFILE, matches: (id) => id === "glm-5.3" },
  { profile: GLM_52_PROFILE, matches: (id) => id === "glm-5.2" },
  { profile: OPENAI_MAX_PROFILE, matches: (id, on) => isOpenAIReasoningModel(id, on) && /^gpt-5\.6(-|$)/.test(id) },
  { profile: OPENAI_STANDARD_PROFILE, matches: isOpenAIReasoningModel },
];

export function resolveReasoningProfile(
  modelId: string | undefined,
  transport: ReasoningTransport,
): ReasoningProfile | undefined {
  const id = modelId?.toLowerCase();
  if (!id) return undefined;
  const rule = PROFILE_RULES.find((candidate) => candidate.matches(id, transport));
  return rule?.profile.encodings[transport] ? rule.profile : undefined;
}

export function normalizeReasoningLevel(
  profile: ReasoningProfile | undefined,
  level: ReasoningLevel | undefined,
): ReasoningLevel | undefined {
  return profile ? profile.normalize(level) : level;
}

const OPENAI_COMPLETIONS_PROVIDERS = [
  "openai",
  "opencode-go-openai",
  "zhipu",
  "doubao",
  "doubao-api",
  "qwen",
  "custom",
];
const OPENAI_RESPONSES_PROVIDERS = ["openai-codex", "openai-responses", "xai"];

export function inferReasoningTransport(provider: string): ReasoningTransport {
  if (OPENAI_COMPLETIONS_PROVIDERS.includes(provider)) return "openai-completions";
  if (OPENAI_RESPONSES_PROVIDERS.includes(provider)) return "openai-responses";
  return provider === "google" ? "other" : "anthropic-messages";
}

function isOpenAIReasoningModel(id: string, transport: ReasoningTransport): boolean {
  if (transport !== "openai-completions" && transport !== "openai-responses") return false;
  return !id.endsWith("-chat-latest") && /^(gpt-5|o[134](-|$))/.test(id);
}

function defineProfile(
  id: string,
  defaultLevel: ReasoningLevel,
  row: LevelRow,
  encodings: ReasoningProfile["encodings"],
): ReasoningProfile {
  return {
    id,
    levels: PI_EXTENDED_THINKING_LEVELS.filter((level, position) => row[position] === level),
    defaultLevel,
    // A stored level may come from another version; one that nobody knows counts as none.
    normalize: (level) => (level && row[PI_EXTENDED_THINKING_LEVELS.indexOf(level)]) || defaultLevel,
    encodings,
  };
}
