// How the agent loop reaches each provider: the kind of API it speaks, and where the model catalogue knows its models.
import type { ReasoningTransport } from "@velmora/shared/utils/models/reasoning-profiles.ts";

export type PiApi = "anthropic-messages" | "openai-completions" | "openai-responses" | "google-generative-ai";

interface ProviderRule {
  api: PiApi;
  /** The catalogues to search first, in this order. */
  catalogs?: string[];
  noDeveloperRole?: true;
}

const MOONSHOT = ["moonshotai-cn", "moonshotai"];
const ZAI_CODING = ["zai-coding-cn", "zai"];

/** Providers that aren't listed use the Anthropic protocol, and have no preferred catalogue. */
const RULES: Record<string, ProviderRule> = {
  anthropic: { api: "anthropic-messages", catalogs: ["anthropic"] },
  "anthropic-compatible": { api: "anthropic-messages", catalogs: ["anthropic"] },
  openai: { api: "openai-completions", catalogs: ["openai"] },
  "openai-responses": { api: "openai-responses", catalogs: ["openai"] },
  "openai-codex": { api: "openai-responses" },
  xai: { api: "openai-responses" },
  deepseek: { api: "anthropic-messages", catalogs: ["deepseek"] },
  google: { api: "google-generative-ai", catalogs: ["google"] },
  "kimi-api": { api: "anthropic-messages", catalogs: MOONSHOT },
  "kimi-coding": { api: "anthropic-messages", catalogs: ["kimi-coding", ...MOONSHOT] },
  "opencode-go-openai": { api: "openai-completions", catalogs: ["opencode-go"] },
  zhipu: { api: "openai-completions", catalogs: ["zai"] },
  "zhipu-coding": { api: "anthropic-messages", catalogs: ZAI_CODING },
  "zhipu-coding-team": { api: "anthropic-messages", catalogs: ZAI_CODING },
  minimax: { api: "anthropic-messages", catalogs: ["minimax", "minimax-cn"] },
  xiaomi: { api: "anthropic-messages", catalogs: ["xiaomi"] },
  "xiaomi-token-plan": {
    api: "anthropic-messages",
    catalogs: ["xiaomi-token-plan-cn", "xiaomi-token-plan-sgp", "xiaomi-token-plan-ams", "xiaomi"],
  },
  doubao: { api: "openai-completions", noDeveloperRole: true },
  "doubao-api": { api: "openai-completions", noDeveloperRole: true },
  qwen: { api: "openai-completions", noDeveloperRole: true },
  custom: { api: "openai-completions", noDeveloperRole: true },
};

export function normalizePiApi(provider: string): PiApi {
  return RULES[provider]?.api ?? "anthropic-messages";
}

export function candidatePiProviders(provider: string): string[] {
  return RULES[provider]?.catalogs ?? [];
}

export function supportsPiDeveloperRole(provider: string): boolean {
  return !RULES[provider]?.noDeveloperRole;
}

export function toReasoningTransport(api: string): ReasoningTransport {
  if (api === "anthropic-messages" || api === "openai-completions" || api === "openai-responses") return api;
  return "other";
}

/** Removes the suffix that marks a model's variant with a large context window. Providers don't know it. */
export function stripAgentSdkContextSuffix(modelId: string): string;
export function stripAgentSdkContextSuffix(modelId: string | undefined): string | undefined;
export function stripAgentSdkContextSuffix(modelId: string | undefined): string | undefined {
  return modelId?.replace(/\[1m\]$/i, "");
}
