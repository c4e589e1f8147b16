// Calculates how much of the model's context is used, from the counts of the last run.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { calculatePiAutoCompactionThreshold } from "@velmora/shared/utils/models/context-window.ts";
import { IDLE_RUN, type RunState, reduceRunState } from "../../../rules/run-state.ts";
import { streamPayloadToEvents } from "../../../rules/stream-events.ts";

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

/**
 * Returns the counts from the stored messages, for a page that has seen no run of the session yet. They are those of the
 * last answer or, after a compaction, its estimate.
 */
export function readStoredCounts(messages: readonly SDKMessage[]): TokenCounts {
  for (const message of messages.toReversed()) {
    if (message.type === "result") continue;
    const events = streamPayloadToEvents({ kind: "sdk_message", message });
    const counts = events.reduce((state, event) => reduceRunState(state, event), IDLE_RUN);
    if (counts.inputTokens) return counts;
  }
  return IDLE_RUN;
}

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
