// How a model is told how much to think, by whoever asks it without the agent loop: as much as sessions let it by
// default, or as little as it can. Each protocol has a form, and chat completions one for each maker.
import type { ModelManner } from "../../types/provider-adapter.ts";
import { getPiCatalogThinkingLevels, normalizeReasoningCapabilityLevel } from "./reasoning-capability.ts";

export interface Thinking {
  isOn: boolean;
  /** The provider's value of the level, where it has one. */
  effort?: string;
}

/** Undefined for a model that can't think, or that nobody knows how to ask. */
export function chooseThinking({ reasoning, thinkingLevelMap }: ModelManner, wanted = false): Thinking | undefined {
  const levels = getPiCatalogThinkingLevels({ reasoning, thinkingLevelMap });
  const [least] = levels;
  if (!least) return undefined;
  const offered = { source: "pi-catalog", levels, defaultLevel: "high" } as const;
  const level = wanted ? normalizeReasoningCapabilityLevel(offered, "high") : least;
  const isOn = level !== "off";
  return { isOn, effort: thinkingLevelMap?.[level] ?? (isOn ? level : undefined) };
}

const THINKING_BUDGET = 16_384;

/** `maxTokens` is the longest answer with its thoughts. */
export function messagesThinking(
  { isOn, effort }: Thinking,
  { compat }: Pick<ModelManner, "compat">,
  maxTokens: number,
): object {
  if (!isOn) return { thinking: { type: "disabled" } };
  if (compat?.forceAdaptiveThinking) {
    return { thinking: { type: "adaptive", display: "summarized" }, output_config: { effort } };
  }
  return { thinking: { type: "enabled", budget_tokens: Math.min(THINKING_BUDGET, Math.floor(maxTokens / 2)) } };
}

/**
 * The provider doesn't store these answers. So the thoughts are asked for in full, to be sent back with a tool's
 * result.
 */
export function responsesThinking({ isOn, effort = "none" }: Thinking): object {
  if (!isOn) return { reasoning: { effort } };
  return { reasoning: { effort, summary: "auto" }, include: ["reasoning.encrypted_content"] };
}

/** By the name that the model catalogue has for the server's format. */
const COMPLETIONS_FORMATS: Record<string, (isOn: boolean, effort?: string) => object> = {
  deepseek: (isOn) => ({ thinking: { type: isOn ? "enabled" : "disabled" } }),
  zai: (isOn) => ({ thinking: isOn ? { type: "enabled", clear_thinking: false } : { type: "disabled" } }),
  qwen: (isOn) => ({ enable_thinking: isOn }),
  together: (isOn) => ({ reasoning: { enabled: isOn } }),
  openrouter: (_isOn, effort = "none") => ({ reasoning: { effort } }),
};

export function completionsThinking({ isOn, effort }: Thinking, { compat = {} }: Pick<ModelManner, "compat">): object {
  const format = String(compat.thinkingFormat);
  const own = COMPLETIONS_FORMATS[format]?.(isOn, effort);
  const takesEffort = compat.supportsReasoningEffort !== false && format !== "openrouter" && (isOn || !own);
  return { ...own, ...(takesEffort && effort && { reasoning_effort: effort }) };
}
