import type { AutomationSessionMode } from "../types/automation.ts";
import type { VelmoraPermissionMode } from "./permission-modes.ts";

/** The only mode in which a scheduled task can work, since nobody is there to approve a plan. */
export const AUTOMATION_DEFAULT_PERMISSION_MODE: VelmoraPermissionMode = "bypassPermissions";

export const AUTOMATION_DEFAULT_SESSION_MODE: AutomationSessionMode = "daily";

/** What an absent field of a schedule stands for. */
export const SCHEDULE_DEFAULTS = { intervalMinutes: 10, timeOfDay: "09:00", dayOfWeek: 1, dayOfMonth: 1 } as const;

/** A task is paused after so many failures in a row. */
export const AUTOMATION_FAILURES_TO_PAUSE = 5;

/** The longest wait for one run. */
export const AUTOMATION_RUN_TIMEOUT_MS = 2 * 60 * 60 * 1000;
