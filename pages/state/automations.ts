// The scheduled tasks, and the one that is being edited.
import {
  AUTOMATION_DEFAULT_PERMISSION_MODE,
  AUTOMATION_DEFAULT_SESSION_MODE,
  SCHEDULE_DEFAULTS,
} from "@velmora/shared/config/automation-defaults.ts";
import { AUTOMATION_SETTINGS } from "@velmora/shared/config/automation-settings.ts";
import type { Automation, AutomationView, CreateAutomationInput } from "@velmora/shared/types/automation.ts";
import { atom } from "jotai";

/** The editable fields of a task. `id` is undefined until the task is stored. */
export type AutomationDraft = CreateAutomationInput & { id?: string; channelId: string; active: boolean };

export const automationsAtom = atom<AutomationView[]>([]);

export const CLOSED_AUTOMATION_EDITOR = { open: false, draft: null } as const;
/**
 * While it is open, the editor covers the list of tasks and the conversations. `draft` always contains the current
 * form.
 */
export const automationEditorAtom = atom<{ open: true; draft: AutomationDraft } | typeof CLOSED_AUTOMATION_EDITOR>(
  CLOSED_AUTOMATION_EDITOR,
);
export const isAutomationEditorOpenAtom = atom((get) => get(automationEditorAtom).open);

export const editAutomationAtom = atom(null, (_get, set, automation: Automation) =>
  set(automationEditorAtom, { open: true, draft: toAutomationDraft(automation) }),
);

export function createDefaultAutomationDraft(): AutomationDraft {
  return {
    name: "",
    prompt: "",
    // The default must not be expensive: a person who writes "every morning" without changing the schedule shouldn't
    // pay for a run every ten minutes.
    scheduleType: "daily",
    ...SCHEDULE_DEFAULTS,
    agentRuntime: "pi",
    channelId: "",
    permissionMode: AUTOMATION_DEFAULT_PERMISSION_MODE,
    sessionMode: AUTOMATION_DEFAULT_SESSION_MODE,
    active: true,
  };
}

export function toAutomationDraft(automation: Automation): AutomationDraft {
  const settings = Object.fromEntries(AUTOMATION_SETTINGS.map((field) => [field, automation[field]]));
  return {
    ...(settings as unknown as CreateAutomationInput),
    id: automation.id,
    active: automation.active,
    agentRuntime: "pi",
    channelId: automation.channelId ?? "",
    permissionMode: automation.permissionMode ?? AUTOMATION_DEFAULT_PERMISSION_MODE,
    sessionMode: automation.sessionMode ?? AUTOMATION_DEFAULT_SESSION_MODE,
  };
}
