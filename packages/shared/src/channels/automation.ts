// Scheduled tasks.
import type { Automation, AutomationRun, CreateAutomationInput, UpdateAutomationInput } from "../types/automation.ts";
import { type ByChannel, request } from "./request.ts";

export const AUTOMATION_REQUESTS = {
  listAutomations: request("automation:list").as<() => Automation[]>(0),
  createAutomation: request("automation:create").as<(input: CreateAutomationInput) => Automation>(1),
  /** Undefined for an unknown id. */
  updateAutomation: request("automation:update").as<(input: UpdateAutomationInput) => Automation | undefined>(1),
  /** False for an unknown id. */
  deleteAutomation: request("automation:delete").as<(id: string) => boolean>(1),
  /** Undefined for an unknown id. */
  toggleAutomation: request("automation:toggle").as<(id: string, active: boolean) => Automation | undefined>(2),
  /** Settles when the run has ended. */
  runAutomationNow: request("automation:run-now").as<(id: string) => AutomationRun>(1),
};

export type AutomationRequests = ByChannel<typeof AUTOMATION_REQUESTS>;

export interface AutomationEvents {
  /** All tasks, as they are now. */
  "automation:changed": [automations: Automation[]];
}
