// The texts for scheduled tasks in their list.
import { AUTOMATION_FAILURES_TO_PAUSE } from "@velmora/shared/config/automation-defaults.ts";
import type { Automation, AutomationRun } from "@velmora/shared/types/automation.ts";
import { formatAutomationTime, formatRecurrence } from "@velmora/shared/utils/automation-rules.ts";
import { listMissingAutomationFields } from "./automation-draft.ts";

/** Some months don't have this day or the ones after it. */
export const FIRST_UNCERTAIN_DAY = 29;

export function formatScheduleText(automation: Automation): string {
  const { scheduleType, scheduledAt, dayOfMonth = 1, maxRuns } = automation;
  if (scheduleType === "once") return `仅一次 ${formatAutomationTime(scheduledAt, "指定时间")}`;
  const isUncertain = scheduleType === "monthly" && dayOfMonth >= FIRST_UNCERTAIN_DAY;
  const text = formatRecurrence(automation) + (isUncertain ? "（短月落在最后一天）" : "");
  return maxRuns ? `${text}·限 ${maxRuns} 次` : text;
}

/** The only run of a task that should run once, if it has failed. */
export function failedRunOf({ scheduleType, active, runCount = 0, runHistory }: Automation): AutomationRun | undefined {
  if (scheduleType !== "once" || active || runCount === 0) return undefined;
  const last = runHistory.find(({ status }) => status !== "skipped");
  return last?.status === "error" ? last : undefined;
}

export const isCompleted = (task: Automation): boolean =>
  !task.active && Boolean(task.completedAt) && !failedRunOf(task);

/** Whether the task starts as soon as it is switched on: it should run once, at a time that has passed. */
export function startsWhenEnabled({
  scheduleType,
  scheduledAt = 0,
  active,
}: Pick<Automation, "scheduleType" | "scheduledAt" | "active">): boolean {
  return scheduleType === "once" && !active && scheduledAt > 0 && scheduledAt <= Date.now();
}

export function formatAutomationStatus(automation: Automation): string {
  const { active, openRun, nextRunAt = 0 } = automation;
  const isDue = active && nextRunAt <= Date.now();
  if (openRun && isDue) return RUNNING;
  const plan = describePlan(automation);
  return openRun ? `${RUNNING} · ${plan}` : plan;
}

function describePlan(automation: Automation): string {
  if (!automation.active) return isCompleted(automation) ? "已完成" : describePause(automation);
  const next = describeNextRun(automation);
  return next === SOON ? next : `下次 ${next}`;
}

const RUNNING = "正在运行";
const SOON = "即将开始";

/** The time of the next run isn't known until the present one has ended. One that is due may still have to wait. */
export function describeNextRun({ openRun, nextRunAt }: Automation): string {
  if (!nextRunAt || nextRunAt > Date.now()) return formatAutomationTime(nextRunAt);
  return openRun ? RUNNING : SOON;
}

export function describePause(task: Automation): string {
  const { consecutiveFailures = 0 } = task;
  const missing = listMissingAutomationFields(task);
  if (missing.length > 0) return `未启用，还缺${missing.join("、")}`;
  const failed = failedRunOf(task);
  if (failed) return failed.isExcused ? "已中断" : "失败";
  if (consecutiveFailures < AUTOMATION_FAILURES_TO_PAUSE) return "已暂停";
  return `连续失败 ${consecutiveFailures} 次，已暂停`;
}

export function nextAutomationName(automations: readonly Pick<Automation, "name">[]): string {
  const numbers = automations.map(({ name }) => Number(/^定时任务\s*(\d+)$/.exec(name.trim())?.[1] ?? 0));
  return `定时任务 ${Math.max(0, ...numbers) + 1}`;
}
