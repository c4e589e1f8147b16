// The limits of a run: how many answers the model may give, and what they may cost. Also checks the form of the final
// answer. A guard belongs to one query; its counters only grow.
import type { ResultOverride } from "@velmora/shared/types/agent-message.ts";
import type { AgentQueryData } from "@velmora/shared/types/agent-runtime.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { validateFinalOutput } from "./output-format.ts";

export interface RunGuard {
  /** Counts a finished message of the agent loop; only those of the assistant matter. */
  recordMessage(message: unknown): void;
  /** True from the moment a limit is reached. */
  shouldStopBeforeNextTurn(): boolean;
  /** Returns the tool result unchanged, or, at a limit, in a form that ends the turn. */
  applyToolResult<Result extends { terminate?: boolean }>(result: Result): Result;
  /** How the run ends when a limit was reached. */
  getLimitResultOverride(): ResultOverride | undefined;
  /** How a finished run ends: at its limit, with a final answer that does not fit its format, or as it did. */
  getResultOverride(messages: readonly unknown[]): ResultOverride | undefined;
}

type Limits = Pick<AgentQueryData, "maxTurns" | "maxBudgetUsd" | "outputFormat">;

export function createRunGuard({ maxTurns, maxBudgetUsd, outputFormat }: Limits): RunGuard {
  let answers = 0;
  let costUsd = 0;
  /** The first limit that was reached. It stays set. */
  let reached: ResultOverride | undefined;

  const findLimit = () => {
    if (isPositive(maxBudgetUsd) && costUsd >= maxBudgetUsd) reached ??= budgetReached(maxBudgetUsd);
    if (isPositive(maxTurns) && answers >= maxTurns) reached ??= turnsReached(maxTurns);
    return reached;
  };

  return {
    recordMessage(message) {
      if (!isRecord(message) || message.role !== "assistant") return;
      answers++;
      costUsd += costOf(message);
    },
    shouldStopBeforeNextTurn: () => findLimit() !== undefined,
    applyToolResult: (result) => (findLimit() ? { ...result, terminate: true } : result),
    getLimitResultOverride: findLimit,
    getResultOverride(messages) {
      if (findLimit() || !outputFormat) return reached;
      const failures = validateFinalOutput(messages, outputFormat);
      if (failures.length === 0) return undefined;
      return {
        subtype: "error_during_execution",
        terminalReason: "output_validation_failed",
        errors: failures.map(({ path, message }) => `${path}: ${message}`),
      };
    },
  };
}

function isPositive(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value) && value > 0;
}

/** Zero if the model's price isn't known. */
function costOf({ usage }: Record<string, unknown>): number {
  const total = isRecord(usage) && isRecord(usage.cost) ? usage.cost.total : undefined;
  return isPositive(total) ? total : 0;
}

function budgetReached(limit: number): ResultOverride {
  const budget = limit.toFixed(limit >= 1 ? 2 : 4);
  return {
    subtype: "error_max_budget_usd",
    terminalReason: "max_budget_usd",
    errors: [`已达到 Agent 预算上限（$${budget}），已停止后续 prompt、工具调用与排队消息。`],
  };
}

function turnsReached(limit: number): ResultOverride {
  return {
    subtype: "error_max_turns",
    terminalReason: "max_turns",
    errors: [`已达到 Agent 最大轮次限制（${limit}），已停止后续 prompt、工具调用与排队消息。`],
  };
}
