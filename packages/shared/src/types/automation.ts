// Scheduled tasks: stored prompts that the scheduler runs as agent sessions.
import type { VelmoraPermissionMode } from "../config/permission-modes.ts";
import type { AgentRuntime } from "./agent-session.ts";

export type AutomationScheduleType = "once" | "interval" | "daily" | "weekly" | "monthly";

/** Only the members that belong to the schedule type matter. */
export interface AutomationSchedule {
  scheduleType: AutomationScheduleType;
  /** "interval". */
  intervalMinutes?: number;
  /** "daily", "weekly" and "monthly": local time as HH:MM. */
  timeOfDay?: string;
  /** "weekly": 0 is Sunday. */
  dayOfWeek?: number;
  /** "monthly". */
  dayOfMonth?: number;
  /** "once": epoch milliseconds. */
  scheduledAt?: number;
}

/** "daily": the runs of one day continue one session. "reuse": each run continues the session of the last one. */
export type AutomationSessionMode = "daily" | "reuse";

/** A Feishu chat that hears of the results. */
export interface AutomationNotificationTarget {
  type: "feishu";
  botId: string;
  chatId: string;
  enabled: boolean;
  trigger: "always" | "success" | "error";
}

export interface AutomationRun {
  runAt: number;
  /** Empty when no session was reached. */
  sessionId: string;
  status: "success" | "error" | "skipped";
  durationMs?: number;
  error?: string;
  /** The error was no fault of the task's: the network or the model was away, or a person stopped the run. */
  isExcused?: boolean;
  skipReason?: string;
}

interface AutomationSettings extends AutomationSchedule {
  name: string;
  prompt: string;
  /** No limit when absent. */
  maxRuns?: number;
  agentRuntime?: AgentRuntime;
  channelId?: string;
  modelId?: string;
  workspaceId?: string;
  permissionMode?: VelmoraPermissionMode;
  sessionMode?: AutomationSessionMode;
  notificationTargets?: AutomationNotificationTarget[];
  /** The session in which an agent made the task. */
  sourceSessionId?: string;
}

/** One task of "automations.json". */
export interface Automation extends AutomationSettings {
  id: string;
  active: boolean;
  createdAt: number;
  updatedAt: number;
  nextRunAt?: number;
  runCount?: number;
  /** Newest first. */
  runHistory: AutomationRun[];
  lastRunAt?: number;
  lastSessionId?: string;
  consecutiveFailures?: number;
  completedAt?: number;
  /** The run under way. Found after a start, it was cut off. */
  openRun?: Pick<AutomationRun, "runAt" | "sessionId">;
}

/** With an id, a task that was already created with it is changed, so that a repeated request makes no second one. */
export type CreateAutomationInput = AutomationSettings & { active?: boolean; id?: string };

/** What is left out stays. `maxRuns` null removes the limit. */
export type UpdateAutomationInput = Partial<Omit<CreateAutomationInput, "maxRuns">> & {
  id: string;
  maxRuns?: number | null;
};
