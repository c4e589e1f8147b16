// The rules of the form for a scheduled task: which fields are missing, when two drafts are equal, and what is sent to
// the core.
import { SCHEDULE_DEFAULTS } from "@velmora/shared/config/automation-defaults.ts";
import { AUTOMATION_SETTINGS } from "@velmora/shared/config/automation-settings.ts";
import type { AutomationScheduleType, UpdateAutomationInput } from "@velmora/shared/types/automation.ts";
import { isAutomationRunnable } from "@velmora/shared/utils/automation-rules.ts";
import type { AutomationDraft } from "../state/automations.ts";

const HOUR_MS = 3_600_000;

export type AutomationTexts = Pick<AutomationDraft, "name" | "prompt">;

export function hasAutomationContent({ name, prompt }: AutomationDraft): boolean {
  return Boolean(name.trim() && prompt.trim());
}

export function listMissingAutomationFields(task: Partial<AutomationDraft>): string[] {
  const { name = "", prompt = "", channelId, workspaceId } = task;
  const fields = { 任务名称: name.trim(), 任务描述: prompt.trim(), 模型: channelId, 项目: workspaceId };
  return Object.entries(fields).flatMap(([label, value]) => (value ? [] : [label]));
}

/** A stored task can't be without its texts, so it keeps those in whose place the form has nothing. */
export function withStoredTexts(draft: AutomationDraft, stored: AutomationTexts | undefined): AutomationDraft {
  return {
    ...draft,
    name: draft.name.trim() ? draft.name : (stored?.name ?? ""),
    prompt: draft.prompt.trim() ? draft.prompt : (stored?.prompt ?? ""),
  };
}

/** Returns the draft as it is stored: texts are trimmed, and the task is switched off while it can't run. */
export function prepareAutomationDraft(draft: AutomationDraft): AutomationDraft {
  const active = draft.active && isAutomationRunnable(draft);
  return { ...draft, name: draft.name.trim(), prompt: draft.prompt.trim(), active };
}

/** Equal for drafts that would be stored in the same way. */
export function automationDraftFingerprint(draft: AutomationDraft): string {
  const { notificationTargets = [], ...prepared } = prepareAutomationDraft(draft);
  const fields = [...AUTOMATION_SETTINGS, "id", "active"] as (keyof typeof prepared)[];
  return JSON.stringify([fields.map((field) => prepared[field] ?? ""), notificationTargets]);
}

/** Emptied fields are sent too: the core keeps the old value of a field that is left out. */
export function toAutomationUpdateInput(
  { sourceSessionId: _, ...draft }: AutomationDraft,
  id: string,
): UpdateAutomationInput {
  return {
    ...draft,
    id,
    maxRuns: draft.maxRuns ?? null,
    workspaceId: draft.workspaceId ?? "",
    notificationTargets: draft.notificationTargets ?? [],
    ...(draft.scheduleType === "once" && { scheduledAt: draft.scheduledAt ?? 0 }),
  };
}

/**
 * Returns the draft with this type of schedule. Missing values get their defaults, also those of fields that aren't
 * shown now.
 */
export function withScheduleType(draft: AutomationDraft, scheduleType: AutomationScheduleType): AutomationDraft {
  return {
    ...draft,
    scheduleType,
    intervalMinutes: Math.floor(draft.intervalMinutes ?? SCHEDULE_DEFAULTS.intervalMinutes),
    timeOfDay: draft.timeOfDay || SCHEDULE_DEFAULTS.timeOfDay,
    dayOfWeek: draft.dayOfWeek ?? SCHEDULE_DEFAULTS.dayOfWeek,
    dayOfMonth: draft.dayOfMonth ?? SCHEDULE_DEFAULTS.dayOfMonth,
    scheduledAt: draft.scheduledAt ?? (scheduleType === "once" ? Date.now() + HOUR_MS : undefined),
  };
}

/** The value for an `<input type="datetime-local">`. */
export function toDateTimeLocalValue(time: number | undefined): string {
  const date = new Date(time ?? Number.NaN);
  if (Number.isNaN(date.getTime())) return "";
  const two = (value: number) => String(value).padStart(2, "0");
  const day = `${String(date.getFullYear()).padStart(4, "0")}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
  return `${day}T${two(date.getHours())}:${two(date.getMinutes())}`;
}

export function parseDateTimeLocalValue(text: string): number | undefined {
  return new Date(text).getTime() || undefined;
}
