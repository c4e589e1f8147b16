// How many tokens a model's context window holds, how full it is, and when the agent loop compacts a conversation.
// An id that ends in "[1m]" names the variant of a model with the large window.

const DEFAULT_WINDOW = 200_000;
const LARGE_WINDOW = 1_000_000;
const LARGE_SUFFIX = /\[1m\]$/i;

/** Whole ids whose window is the one that Codex uses. They win over everything else. */
const CODEX_ALIGNED_WINDOWS: ReadonlyMap<string, number> = new Map([
  ["gpt-5.4-mini", 400_000],
  ["gpt-5.4", 272_000],
  ["gpt-5.5", 272_000],
  ["gpt-5.6", 372_000],
  ["gpt-5.6-sol", 372_000],
  ["gpt-5.6-terra", 372_000],
  ["gpt-5.6-luna", 372_000],
]);

/** Models with a large window, by family. */
export const AGENT_SDK_1M_CONTEXT_RULES = {
  claude: [
    "claude-sonnet-4-6",
    "claude-sonnet-5",
    "claude-opus-5",
    "claude-opus-4-6",
    "claude-opus-4-7",
    "claude-opus-4-8",
    "claude-fable-5",
  ],
  deepseek: ["deepseek-v4"],
  glm: ["glm-5.3", "glm-5.2"],
  mimo: ["mimo-v2.5"],
  minimax: ["minimax-m3"],
  kimi: ["k3"],
  qwen: ["qwen3.8", "qwen3.7", "qwen3.6-plus", "qwen3.6-flash", "qwen3.5-plus", "qwen3.5-flash", "qwen3-coder-plus"],
} as const;

export const AGENT_SDK_1M_CONTEXT_DISPLAY_RULES: readonly string[] = Object.values(AGENT_SDK_1M_CONTEXT_RULES).flat();

const { claude, deepseek, glm, mimo, minimax, kimi } = AGENT_SDK_1M_CONTEXT_RULES;

/** Models that a provider serves with the large window when they are asked for with the suffix. */
export const AGENT_SDK_1M_CONTEXT_PROVIDER_RULES: ReadonlyMap<string, readonly string[]> = new Map<
  string,
  readonly string[]
>([
  ["anthropic", claude],
  ["deepseek", deepseek],
  ["zhipu-coding", glm],
  ["zhipu-coding-team", glm],
  ["minimax", minimax],
  ["xiaomi", mimo],
  ["xiaomi-token-plan", mimo],
  ["ark-coding-plan", [...deepseek, ...glm, ...kimi, ...minimax]],
  ["kimi-api", kimi],
  ["kimi-coding", kimi],
]);

/** Only compared with whole ids, because they are so short that other ids may contain them. */
export const EXACT_CONTEXT_RULES: readonly string[] = ["k3", "kimi-k3"];

export const CONTEXT_WINDOW_CONFIG: { exclusions: readonly string[]; rules: readonly string[] } = {
  exclusions: ["haiku"],
  rules: [...AGENT_SDK_1M_CONTEXT_DISPLAY_RULES, "kimi-k3", "mimo-v2-pro"],
};

/** Takes the id in lower case. */
export function matchesContextRule(modelId: string, rule: string): boolean {
  if (!EXACT_CONTEXT_RULES.includes(rule)) return modelId.includes(rule);
  return modelId === rule || modelId.startsWith(`${rule}[`);
}

export function supports1MContext(modelId?: string): boolean {
  if (!modelId) return false;
  const id = modelId.toLowerCase();
  if (CONTEXT_WINDOW_CONFIG.exclusions.some((excluded) => id.includes(excluded))) return false;
  return CONTEXT_WINDOW_CONFIG.rules.some((rule) => matchesContextRule(id, rule));
}

export function inferCodexAlignedGPT5ContextWindow(modelId?: string): number | undefined {
  return CODEX_ALIGNED_WINDOWS.get((modelId ?? "").toLowerCase().replace(LARGE_SUFFIX, ""));
}

/** For messages that don't record their provider. */
export function inferContextWindow(modelId?: string): number | undefined {
  if (!modelId) return undefined;
  return inferCodexAlignedGPT5ContextWindow(modelId) ?? (supports1MContext(modelId) ? LARGE_WINDOW : DEFAULT_WINDOW);
}

/** The id as the agent loop asks for it. */
export function resolveAgentSdkModelId(modelId: string, provider?: string): string;
export function resolveAgentSdkModelId(modelId?: string, provider?: string): string | undefined;
export function resolveAgentSdkModelId(modelId?: string, provider?: string): string | undefined {
  if (!modelId || LARGE_SUFFIX.test(modelId)) return modelId;
  const id = modelId.toLowerCase();
  const served = AGENT_SDK_1M_CONTEXT_PROVIDER_RULES.get(provider ?? "") ?? [];
  return served.some((rule) => matchesContextRule(id, rule)) ? `${modelId}[1m]` : modelId;
}

/** The window of a model as its provider serves it. */
export function inferAgentSdkContextWindow(modelId?: string, provider?: string): number | undefined {
  if (!modelId) return undefined;
  const codexAligned = inferCodexAlignedGPT5ContextWindow(modelId);
  if (codexAligned !== undefined) return codexAligned;
  const large = supports1MContext(modelId) || LARGE_SUFFIX.test(resolveAgentSdkModelId(modelId, provider));
  return large ? LARGE_WINDOW : DEFAULT_WINDOW;
}

/** Returns the used share of the window. It may be more than 1. */
export function calculateContextUsageRatio(usedTokens?: number, contextWindow?: number): number | undefined {
  if (!Number.isFinite(usedTokens) || !Number.isFinite(contextWindow)) return undefined;
  return usedTokens! < 0 || contextWindow! <= 0 ? undefined : usedTokens! / contextWindow!;
}

/** Tokens that the agent loop keeps free: it compacts when four fifths of the window are full. */
export function calculatePiAutoCompactionReserveTokens(contextWindow: number): number {
  if (!Number.isFinite(contextWindow) || contextWindow <= 0) {
    throw new TypeError("Pi context window must be a positive finite number");
  }
  return Math.ceil(contextWindow / 5);
}

export function calculatePiAutoCompactionThreshold(contextWindow: number): number {
  return contextWindow - calculatePiAutoCompactionReserveTokens(contextWindow);
}
