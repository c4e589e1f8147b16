// Computes when a schedule is due next. Days and times are those of the machine's time zone, also after a change to
// summer time.
import { SCHEDULE_DEFAULTS } from "@velmora/shared/config/automation-defaults.ts";
import type { AutomationSchedule } from "@velmora/shared/types/automation.ts";

const MINUTE_MS = 60_000;
const FALLBACK_MS = 10 * MINUTE_MS;

/**
 * The time of a single run is returned even if it has passed. If the schedule isn't valid, it is due in ten minutes.
 */
export function computeNextRunAt(schedule: AutomationSchedule, from: number): number {
  const fallBack = (reason: string) => {
    console.warn(`[定时任务] computeNextRunAt: ${reason}`);
    return from + FALLBACK_MS;
  };
  const { scheduleType, scheduledAt, intervalMinutes } = schedule;
  if (scheduleType === "once") {
    return isInstant(scheduledAt)
      ? scheduledAt
      : fallBack(`once 缺少有效 scheduledAt (${scheduledAt})，回退到 10 分钟后`);
  }
  if (scheduleType === "interval") {
    const minutes = Number(intervalMinutes);
    if (Number.isFinite(minutes) && minutes >= 1) return from + minutes * MINUTE_MS;
    return fallBack(`intervalMinutes 非法 (${intervalMinutes})，回退到 10 分钟`);
  }
  const next: number = nextOnCalendar(schedule, from);
  return isInstant(next) ? next : fallBack(`计算结果非法 (${next})，回退到 10 分钟后`);
}

export function isInstant(value: unknown): value is number {
  return Number.isFinite(value) && (value as number) > 0;
}

function nextOnCalendar({ scheduleType, timeOfDay, dayOfWeek, dayOfMonth }: AutomationSchedule, from: number): number {
  const [hour, minute] = String(timeOfDay ?? SCHEDULE_DEFAULTS.timeOfDay)
    .split(":")
    .map(Number);
  const today = new Date(from);
  const [year, month, day] = [today.getFullYear(), today.getMonth(), today.getDate()];
  // Each time is computed from the calendar, so that a time which summer time has shifted doesn't shift the next one.
  const at = (inMonth: number, onDay: number) =>
    new Date(year, inMonth, onDay, finiteOr(hour, 9), finiteOr(minute, 0)).getTime();
  const firstAhead = (first: number, second: number) => (first > from ? first : second);

  if (scheduleType === "daily") return firstAhead(at(month, day), at(month, day + 1));
  if (scheduleType === "monthly") {
    const wanted = finiteOr(dayOfMonth, 0);
    const target = wanted >= 1 && wanted <= 31 ? wanted : SCHEDULE_DEFAULTS.dayOfMonth;
    const clamped = (inMonth: number) => at(inMonth, Math.min(target, new Date(year, inMonth + 1, 0).getDate()));
    return firstAhead(clamped(month), clamped(month + 1));
  }
  const ahead = (finiteOr(dayOfWeek, SCHEDULE_DEFAULTS.dayOfWeek) - today.getDay() + 7) % 7;
  return firstAhead(at(month, day + ahead), at(month, day + ahead + 7));
}

function finiteOr(value: number | undefined, fallback: number): number {
  return Number.isFinite(value) ? value! : fallback;
}
