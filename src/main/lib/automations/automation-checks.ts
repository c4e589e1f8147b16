// Checks the fields of a scheduled task from pages and agents. Agents get some more explanation in the errors.
import { AUTOMATION_DEFAULT_PERMISSION_MODE } from "@velmora/shared/config/automation-defaults.ts";
import type { AutomationScheduleType, CreateAutomationInput } from "@velmora/shared/types/automation.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { isInstant } from "./next-run.ts";

export const SCHEDULE_TYPES = ["interval", "daily", "weekly", "monthly", "once"] as const;
export const SESSION_MODES = ["daily", "reuse"] as const;
export const AGENT_RUNTIMES = ["claude", "pi"] as const;

const TIME_OF_DAY_PATTERN = /^([01]\d|2[0-3]):[0-5]\d$/;
const MAX_TARGETS = 5;

type Test = (value: unknown) => boolean;
type Fields = { [Field in keyof CreateAutomationInput]?: unknown };
/** Explanations that are added to the errors. */
type Hints = { [Field in keyof typeof FIELD_TESTS]?: string };

const oneOf =
  (...values: readonly unknown[]): Test =>
  (value) =>
    values.includes(value);
const wholeNumber =
  (least: number, most = Number.POSITIVE_INFINITY): Test =>
  (value) =>
    Number.isInteger(value) && (value as number) >= least && (value as number) <= most;

/** In the order in which they are checked. */
const FIELD_TESTS = {
  scheduleType: oneOf(...SCHEDULE_TYPES),
  intervalMinutes: wholeNumber(1),
  timeOfDay: (value) => typeof value === "string" && TIME_OF_DAY_PATTERN.test(value),
  dayOfWeek: wholeNumber(0, 6),
  dayOfMonth: wholeNumber(1, 31),
  scheduledAt: isInstant,
  maxRuns: wholeNumber(1),
  agentRuntime: oneOf(...AGENT_RUNTIMES),
  permissionMode: oneOf(AUTOMATION_DEFAULT_PERMISSION_MODE),
  sessionMode: oneOf(...SESSION_MODES),
} satisfies Record<string, Test>;

/** Fields that are needed by certain kinds of schedule. */
export const KINDS_OF_FIELD = {
  intervalMinutes: ["interval"],
  timeOfDay: ["daily", "weekly", "monthly"],
  dayOfWeek: ["weekly"],
  dayOfMonth: ["monthly"],
  scheduledAt: ["once"],
} satisfies Record<string, AutomationScheduleType[]>;

/** Missing fields are accepted. */
export function validateAutomationFields(input: Fields, hints: Hints = {}): void {
  for (const field of Object.keys(FIELD_TESTS) as (keyof typeof FIELD_TESTS)[]) {
    const value = input[field];
    if (value === undefined || FIELD_TESTS[field](value)) continue;
    throw new Error(`非法的 ${field}: ${value}${hints[field] ?? ""}`);
  }
  if (input.notificationTargets !== undefined) validateNotificationTargets(input.notificationTargets);
}

export function validateScheduleComplete(schedule: Fields, hints: Hints = {}): void {
  for (const field of Object.keys(KINDS_OF_FIELD) as (keyof typeof KINDS_OF_FIELD)[]) {
    const kinds = KINDS_OF_FIELD[field];
    if (!oneOf(...kinds)(schedule.scheduleType) || FIELD_TESTS[field](schedule[field])) continue;
    throw new Error(`scheduleType=${kinds.join("/")} 时 ${field}${hints[field] ?? " "}必填`);
  }
}

export function requireText(value: unknown, field: string): string {
  if (typeof value !== "string" || !value) throw new Error(`${field} 必填`);
  return value;
}

function validateNotificationTargets(targets: unknown): void {
  if (!Array.isArray(targets)) throw new Error("notificationTargets 必须是数组");
  if (targets.length > MAX_TARGETS) throw new Error(`notificationTargets 最多 ${MAX_TARGETS} 个`);
  for (const target of targets) {
    if (!isRecord(target)) throw new Error("notificationTargets 包含非法目标");
    if (target.type !== "feishu") throw new Error(`不支持的通知目标: ${target.type}`);
    if (typeof target.enabled !== "boolean") throw new Error("notificationTargets.enabled 必须是 boolean");
    if (!oneOf("always", "success", "error")(target.trigger)) {
      throw new Error(`非法的 notificationTargets.trigger: ${target.trigger}`);
    }
    requireText(target.botId, "notificationTargets.botId");
    requireText(target.chatId, "notificationTargets.chatId");
  }
}
