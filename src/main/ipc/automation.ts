// Requests about scheduled tasks. All fields from the page are checked before they are stored.
import type { AutomationRequests } from "@velmora/shared/channels/automation.ts";
import { SCHEDULE_FIELDS } from "@velmora/shared/config/automation-settings.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import {
  requireText,
  validateAutomationFields,
  validateScheduleComplete,
} from "../lib/automations/automation-checks.ts";
import { pickGiven } from "../lib/automations/automation-store.ts";
import { assertNonBlank } from "../lib/tools/check-arguments.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

export function automationHandlers(context: IpcContext): Handlers<keyof AutomationRequests> {
  const store = () => context.services.automations.store;
  return {
    "automation:list": () => store().listAutomations(),
    "automation:create"(_from, input) {
      assertRecord(input);
      requireText(input.name, "name");
      requireText(input.prompt, "prompt");
      validateAutomationFields(input);
      validateScheduleComplete(input);
      const { id } = input;
      if (id !== undefined) requireText(id, "id");
      return (id && store().updateAutomation({ ...input, id })) || store().createAutomation(input);
    },
    "automation:update"(_from, input) {
      assertRecord(input);
      const id = requireText(input.id, "id");
      for (const field of ["name", "prompt"] as const)
        if (input[field] !== undefined) assertNonBlank(input[field], field);
      const stored = store().getAutomation(id);
      if (!stored) return undefined;
      validateAutomationFields({ ...input, maxRuns: input.maxRuns ?? undefined });
      validateScheduleComplete({ ...stored, ...pickGiven(input, SCHEDULE_FIELDS) });
      return store().updateAutomation(input);
    },
    "automation:delete": (_from, id) => store().deleteAutomation(requireText(id, "id")),
    "automation:toggle"(_from, id, active) {
      requireText(id, "id");
      if (typeof active !== "boolean") throw new Error("active 必须是 boolean");
      return store().updateAutomation({ id, active });
    },
    /** Answered when the run has ended. */
    async "automation:run-now"(_from, id) {
      return (await context.services.automations.scheduler.runAutomationNow(requireText(id, "id"))).run;
    },
  };
}

function assertRecord(input: unknown): void {
  if (!isRecord(input)) throw new Error("input 必须是对象");
}
