// Scheduled tasks.
import type {
  Automation,
  AutomationRun,
  AutomationView,
  CreateAutomationInput,
  UpdateAutomationInput,
} from "../types/automation.ts";
import { type ByChannel, request } from "./request.ts";

export const AUTOMATION_REQUESTS = {
  listAutomations: request("automation:list").as<() => AutomationView[]>(0),
  createAutomation: request("automation:create").as<(input: CreateAutomationInput) => Automation>(1),
  /** Returns undefined if there is no task with this id. */
  updateAutomation: request("automation:update").as<(input: UpdateAutomationInput) => Automation | undefined>(1),
  /** Returns false if there is no task with this id. */
  deleteAutomation: request("automation:delete").as<(id: string) => boolean>(1),
  /** Returns undefined if there is no task with this id. */
  toggleAutomation: request("automation:toggle").as<(id: string, active: boolean) => Automation | undefined>(2),
  /** Answered when the run has ended. */
  runAutomationNow: request("automation:run-now").as<(id: string) => AutomationRun>(1),
};

export type AutomationRequests = ByChannel<typeof AUTOMATION_REQUESTS>;

export interface AutomationEvents {
  /** Sent with all tasks after each change. */
  "automation:changed": [automations: AutomationView[]];
}
