// Scheduled tasks.
import type { Automation, CreateAutomationInput, UpdateAutomationInput } from "../types/automation.ts";
import type { Nothing } from "./nothing.ts";

export const AUTOMATION_IPC_CHANNELS = {
  LIST: "automation:list",
  CREATE: "automation:create",
  UPDATE: "automation:update",
  DELETE: "automation:delete",
  TOGGLE: "automation:toggle",
  RUN_NOW: "automation:run-now",
  CHANGED: "automation:changed",
} as const;

export interface AutomationRequests {
  "automation:list": { args: []; reply: Automation[] };
  "automation:create": { args: [input: CreateAutomationInput]; reply: Automation };
  /** Undefined for an unknown id. */
  "automation:update": { args: [input: UpdateAutomationInput]; reply: Automation | undefined };
  "automation:delete": { args: [id: string]; reply: boolean };
  "automation:toggle": { args: [id: string, active: boolean]; reply: Automation | undefined };
  /** Stays open until the run has ended. */
  "automation:run-now": { args: [id: string]; reply: Nothing };
}

export interface AutomationEvents {
  /** To every window. */
  "automation:changed": [];
}
