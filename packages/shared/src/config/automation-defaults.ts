import type { AutomationSessionMode } from "../types/automation.ts";
import type { VelmoraPermissionMode } from "./permission-modes.ts";

/** The only mode in which a scheduled task can work, since nobody is there to approve a plan. */
export const AUTOMATION_DEFAULT_PERMISSION_MODE: VelmoraPermissionMode = "bypassPermissions";

export const AUTOMATION_DEFAULT_SESSION_MODE: AutomationSessionMode = "daily";
