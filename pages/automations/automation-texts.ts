// The texts for scheduled tasks in their list.
import type { Automation, AutomationView } from "@velmora/shared/types/automation.ts";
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

/** Whether the task starts as soon as it is switched on: it should run once, at a time that has passed. */
export function startsWhenEnabled({
  scheduleType,
  scheduledAt = 0,
  active,
}: Pick<Automation, "scheduleType" | "scheduledAt" | "active">): boolean {
  return scheduleType === "once" && !active && scheduledAt > 0 && scheduledAt <= Date.now();
}

const RUNNING = "正在运行";
const SOON = "即将开始";

export function formatAutomationStatus(task: AutomationView): string {
  const plan = describePlan(task);
  if (plan === RUNNING) return plan;
  const text = task.state === "planned" && plan !== SOON ? `下次 ${plan}` : plan;
  return task.openRun ? `${RUNNING} · ${text}` : text;
}

/** When the task runs next, or why it doesn't. */
export function describePlan(task: AutomationView): string {
  const { state, openRun, nextRunAt, consecutiveFailures } = task;
  switch (state) {
    case "planned":
      // The time of the next run isn't known until the present one has ended. One that is due may still have to wait.
      if (!nextRunAt || nextRunAt > Date.now()) return formatAutomationTime(nextRunAt);
      return openRun ? RUNNING : SOON;
    case "incomplete":
      return `未启用，还缺${listMissingAutomationFields(task).join("、")}`;
    case "failing":
      return `连续失败 ${consecutiveFailures} 次，已暂停`;
    default:
      return { paused: "已暂停", failed: "失败", interrupted: "已中断", completed: "已完成" }[state];
  }
}

export function nextAutomationName(automations: readonly Pick<Automation, "name">[]): string {
  const numbers = automations.map(({ name }) => Number(/^定时任务\s*(\d+)$/.exec(name.trim())?.[1] ?? 0));
  return `定时任务 ${Math.max(0, ...numbers) + 1}`;
}
