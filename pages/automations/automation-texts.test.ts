import type { Automation, AutomationRun } from "@velmora/shared/types/automation.ts";
import { expect, test } from "vitest";
import { formatAutomationStatus } from "./automation-texts.ts";

test.each<[Partial<AutomationRun>, string]>([
  [{ status: "success" }, "已完成"],
  [{ status: "error" }, "失败"],
  [{ status: "error", isExcused: true }, "已中断"],
])("a task with a single run that ended with %j is %s", (run, status) => {
  const skipped = { runAt: 2, sessionId: "", status: "skipped" };
  // Older versions have stored that a failed one is completed, too.
  const task = { scheduleType: "once", channelId: "c", workspaceId: "w", prompt: "p", name: "n", completedAt: 1 };
  const runHistory = [skipped, { runAt: 1, sessionId: "s", ...run }];
  expect(formatAutomationStatus({ ...task, runCount: 1, runHistory } as Automation)).toBe(status);
});
