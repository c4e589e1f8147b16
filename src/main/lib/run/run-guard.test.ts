import { expect, test } from "vitest";
import { createRunGuard } from "./run-guard.ts";

const reply = (total?: unknown) => ({ role: "assistant", content: [], usage: { cost: { total } } });

test.each([
  ["answers", { maxTurns: 3 }, [1, 1, 1], "max_turns", "已达到 Agent 最大轮次限制（3），"],
  ["money", { maxBudgetUsd: 5 }, [2, 2, 1.5], "max_budget_usd", "已达到 Agent 预算上限（$5.00），"],
  ["little money", { maxBudgetUsd: 0.5 }, [0.5], "max_budget_usd", "（$0.5000）"],
  ["both at once", { maxTurns: 1, maxBudgetUsd: 1 }, [1], "max_budget_usd", "预算"],
])("a run ends at its limit of %s", (_name, limits, costs, reason, text) => {
  const guard = createRunGuard(limits);
  for (const cost of costs) {
    expect(guard.shouldStopBeforeNextTurn()).toBe(false);
    expect(guard.applyToolResult({ terminate: undefined })).toEqual({});
    guard.recordMessage({ role: "toolResult" });
    guard.recordMessage(reply(cost));
  }
  expect(guard.shouldStopBeforeNextTurn()).toBe(true);
  expect(guard.applyToolResult({ terminate: undefined })).toEqual({ terminate: true });
  expect(guard.getResultOverride([])).toEqual({
    subtype: `error_${reason}`,
    terminalReason: reason,
    errors: [expect.stringContaining(text)],
  });
});

test("the reason that ended a run stays, whatever is reached later", () => {
  const guard = createRunGuard({ maxTurns: 1, maxBudgetUsd: 1, outputFormat: { schema: {} } });
  guard.recordMessage(reply(-1));
  expect(guard.getLimitResultOverride()?.subtype).toBe("error_max_turns");
  guard.recordMessage(reply(2));
  expect(guard.getResultOverride([])?.subtype).toBe("error_max_turns");
});

test("without usable limits a run never stops", () => {
  const guard = createRunGuard({ maxTurns: -1, maxBudgetUsd: "1" as never });
  for (let turn = 0; turn < 9; turn++) guard.recordMessage(reply(9));
  expect(guard.getResultOverride([])).toBeUndefined();
});

test("a final answer outside its format ends the run with an error for each fault", () => {
  const schema = { type: "object", required: ["name"], properties: { size: { type: "integer" } } };
  const guard = createRunGuard({ outputFormat: { schema } });
  const answer = { role: "assistant", content: [{ type: "text", text: '{"size": 1.5}' }] };
  expect(guard.getResultOverride([answer])).toEqual({
    subtype: "error_during_execution",
    terminalReason: "output_validation_failed",
    errors: ["$.name: 缺少必填字段", "$.size: 类型不匹配，期望 integer"],
  });
});
