import type { CreateAutomationInput } from "../types/automation.ts";

/**
 * "schedule" fields decide when a task runs next. They and the "plain" ones are stored as they are given; for the others,
 * the store of the tasks has rules of its own.
 */
type Kind = "schedule" | "plain" | "ruled";

/** All that can be set of a scheduled task. A new field gets a row here, and is then stored, changed and in the form. */
const SETTINGS = {
  name: "plain",
  prompt: "plain",
  scheduleType: "schedule",
  intervalMinutes: "schedule",
  timeOfDay: "schedule",
  dayOfWeek: "schedule",
  dayOfMonth: "schedule",
  scheduledAt: "schedule",
  maxRuns: "ruled",
  agentRuntime: "ruled",
  channelId: "plain",
  modelId: "plain",
  workspaceId: "ruled",
  permissionMode: "plain",
  sessionMode: "plain",
  notificationTargets: "plain",
  sourceSessionId: "ruled",
} as const satisfies { [Field in Exclude<keyof CreateAutomationInput, "id" | "active">]-?: Kind };

type Setting = keyof typeof SETTINGS;
type SettingOf<Wanted extends Kind> = {
  [Field in Setting]: (typeof SETTINGS)[Field] extends Wanted ? Field : never;
}[Setting];

export const AUTOMATION_SETTINGS = Object.keys(SETTINGS) as Setting[];

const settingsOf = <Wanted extends Kind>(...kinds: Wanted[]) =>
  AUTOMATION_SETTINGS.filter((field) => kinds.some((kind) => kind === SETTINGS[field])) as SettingOf<Wanted>[];

export const SCHEDULE_FIELDS = settingsOf("schedule");
export const PLAIN_FIELDS = settingsOf("plain", "schedule");
