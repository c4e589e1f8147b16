// Calculates how much of the model's context is used, from the counts of the last run.
import { calculatePiAutoCompactionThreshold } from "@velmora/shared/utils/models/context-window.ts";
import type { RunState } from "../../../rules/run-state.ts";

export type TokenCounts = Pick<
  RunState,
  | "inputTokens"
  | "outputTokens"
  | "cacheReadTokens"
  | "cacheCreationTokens"
  | "contextWindow"
  | "contextUsageIsEstimated"
>;

export interface ContextUsage {
  input: number;
  output: number;
  cacheWritten: number;
  /** Undefined if the provider hasn't reported it. */
  cacheRead?: number;
  /** The percentage of the input that was in the provider's cache. */
  cacheShare?: number;
  window?: number;
  /** The used percentage of the context window. */
  percent?: number;
  /** Whether the context will soon be compacted. */
  isWarning: boolean;
  /** True after a compaction, until there is a new count. */
  isEstimated: boolean;
}

const WARNING_RATIO = 0.8;

/** Returns null if there are no counts yet. */
export function readContextUsage(counts: TokenCounts): ContextUsage | null {
  const { inputTokens: input = 0, contextWindow: window, cacheReadTokens: cacheRead } = counts;
  if (input <= 0) return null;
  const isEstimated = counts.contextUsageIsEstimated === true;
  return {
    input,
    output: counts.outputTokens ?? 0,
    cacheWritten: counts.cacheCreationTokens ?? 0,
    cacheRead,
    cacheShare: isEstimated || cacheRead === undefined ? undefined : Math.round(Math.min(1, cacheRead / input) * 100),
    window,
    percent: window ? Math.round((input / window) * 100) : undefined,
    isWarning: window ? input / calculatePiAutoCompactionThreshold(window) >= WARNING_RATIO : false,
    isEstimated,
  };
}

export function formatTokenCount(count: number): string {
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(1)}M`;
  return count >= 1000 ? `${(count / 1000).toFixed(1)}k` : String(count);
}
