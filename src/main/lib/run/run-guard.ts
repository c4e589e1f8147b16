// The limits of a run, as the run driver asks for them. A guard belongs to one query; its counters only grow.
import type { ResultOverride } from "@velmora/shared/types/agent-message.ts";

export interface AgentRuntimeGuard {
  /** Counts a finished message of the agent loop; only those of the assistant matter. */
  recordMessage(message: unknown): void;
  /** True from the moment a limit is reached. */
  shouldStopBeforeNextTurn(): boolean;
  /** The tool result as it came, or one that ends the turn. */
  applyToolResult<Result extends { terminate?: boolean }>(result: Result): Result;
  /** How the run ends when a limit was reached. */
  getLimitResultOverride(): ResultOverride | undefined;
  /** How a finished run ends: at its limit, with a final answer that does not fit its format, or as it did. */
  getResultOverride(messages: readonly unknown[]): ResultOverride | undefined;
}

/** A guard for runs without limits. */
export const unlimitedGuard: AgentRuntimeGuard = {
  recordMessage: () => {},
  shouldStopBeforeNextTurn: () => false,
  applyToolResult: (result) => result,
  getLimitResultOverride: () => undefined,
  getResultOverride: () => undefined,
};
