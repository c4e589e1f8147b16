// The state of the editor for a scheduled task. It exists as long as the editor's cell contains the draft with which it
// was opened, even while another view is shown.
import type { Automation } from "@velmora/shared/types/automation.ts";
import { atom } from "jotai";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { AutoSave, NOT_SAVED } from "../drafts/auto-save.ts";
import { findKept, keepTyped } from "../drafts/kept-typed.ts";
import { showKeptNotice } from "../drafts/use-draft.ts";
import { mergeMembers } from "../rules/draft-meeting.ts";
import {
  type AutomationDraft,
  automationEditorAtom,
  automationsAtom,
  CLOSED_AUTOMATION_EDITOR,
  toAutomationDraft,
} from "../state/automations.ts";
import {
  type AutomationTexts,
  automationDraftFingerprint,
  hasAutomationContent,
  prepareAutomationDraft,
  toAutomationUpdateInput,
  withScheduleType,
  withStoredTexts,
} from "./automation-draft.ts";

const AUTOSAVE_MS = 500;
/** Longer, so that no run gets half a sentence. */
const TEXT_PAUSE_MS = 3000;

/** The id that a new task gets. With it, the core recognises a task that it was already asked to create. */
type TaskDraft = AutomationDraft & { newId?: string };

const NEW_PLACE = "automation:new";
const placeOf = (id: string) => `automation:${id}`;

const mergeTasks = mergeMembers<TaskDraft>((member) => member === "prompt");

const FORMS = new WeakMap<AutomationDraft, TaskForm>();

/** Returns the form that was opened with this draft. */
export function formOf(store: Store, opened: AutomationDraft): TaskForm {
  const form = FORMS.get(opened) ?? new TaskForm(store, opened);
  FORMS.set(opened, form);
  return form;
}

export class TaskForm {
  readonly key = crypto.randomUUID();
  /** Whether a run that was started in this editor is in progress. */
  readonly runningAtom = atom(false);
  readonly openedName: string;
  readonly text: AutoSave<TaskDraft>;
  readonly #store: Store;
  /** The stored texts in whose place the person has left nothing. */
  #emptied: Partial<AutomationTexts> = {};

  constructor(store: Store, opened: AutomationDraft) {
    this.#store = store;
    this.openedName = opened.name;
    const draft = withScheduleType(opened, opened.scheduleType);
    if (!draft.id) this.#leaveToItsTask();
    const first = draft.id ? { read: draft, typed: draft } : { typed: { ...draft, newId: this.key } };
    this.text = AutoSave.open<TaskDraft>({
      place: draft.id ? placeOf(draft.id) : NEW_PLACE,
      ...first,
      name: ({ name }) => name,
      pauseMs: AUTOSAVE_MS,
      isSame: (one, other) => automationDraftFingerprint(one) === automationDraftFingerprint(other),
      // Texts are trimmed when they are stored, which is no change by somebody else. Only for the task's text is the
      // person asked: all else can be seen and chosen again in a moment.
      merge: ({ read, now, typed }, winner) =>
        mergeTasks({ read: prepareAutomationDraft(read), now: prepareAutomationDraft(now), typed }, winner),
      isComplete: (typed) => typed.id !== undefined || hasAutomationContent(typed),
      keepsIncomplete: ({ prompt }) => prompt.trim() !== "",
      write: (typed, expected) => this.#write(typed, expected),
      load: async () => this.#findStored(),
      // After a new task was created, its text belongs to it.
      onStored: ({ id }) => this.text.moveTo(placeOf(id!)),
      onFailure(error, isShown) {
        console.error("[定时任务] 自动保存失败:", error);
        if (isShown) toast.error("自动保存失败", { id: NOT_SAVED });
        else showKeptNotice();
      },
      onGone: () => this.#close(),
    });
  }

  get draft(): AutomationDraft {
    return this.text.value;
  }

  /** Called when the editor appears. The returned function is called when it closes. */
  followTasks(): () => void {
    this.#followStore();
    return this.#store.sub(automationsAtom, () => this.#followStore());
  }

  write(prompt: string): void {
    this.text.type({ ...this.text.value, prompt }, TEXT_PAUSE_MS);
  }

  change(fields: Partial<AutomationDraft>): void {
    this.text.type({ ...this.text.value, ...fields });
  }

  /** Returns the id of the stored task, or undefined if there is none or if saving failed. */
  async save(): Promise<string | undefined> {
    return (await this.text.save(true)) === "saved" ? this.draft.id : undefined;
  }

  /** The text that was kept for a new task may belong to one that exists by now. */
  #leaveToItsTask(): void {
    const kept = findKept<TaskDraft>(NEW_PLACE, { name: "", prompt: "" } as TaskDraft);
    const id = kept?.typed.newId;
    if (!id || !this.#findStored(id)) return;
    keepTyped(NEW_PLACE, undefined);
    // Otherwise, nothing was typed after the task had been created.
    if (kept.sent) keepTyped(placeOf(id), { read: { ...kept.sent, id }, typed: { ...kept.typed, id } });
  }

  /** What the form shows of the stored task: nothing where the person has emptied a text that is still stored. */
  #findStored(id = this.draft.id): AutomationDraft | undefined {
    const task = this.#store.get(automationsAtom).find((each) => each.id === id);
    const draft = task && toAutomationDraft(task);
    if (!draft) return undefined;
    const { name, prompt } = this.#emptied;
    const shown = {
      ...draft,
      ...(name === draft.name && { name: "" }),
      ...(prompt === draft.prompt && { prompt: "" }),
    };
    return withScheduleType(shown, draft.scheduleType);
  }

  async #write(typed: TaskDraft, expected: TaskDraft | undefined): Promise<TaskDraft | false> {
    const stored = this.#store.get(automationsAtom).find(({ id }) => id === typed.id);
    const { newId, ...draft } = prepareAutomationDraft(withStoredTexts(typed, stored)) as TaskDraft;
    let task: Automation | undefined;
    if (!expected) {
      task = await pageBridge.createAutomation({ ...draft, id: newId });
    } else {
      const now = this.#findStored();
      if (!now || automationDraftFingerprint(now) !== automationDraftFingerprint(expected)) return false;
      const input = toAutomationUpdateInput(draft, draft.id!);
      // The switch is only sent if the person has changed it, because the scheduler may switch the task off at any time.
      task = await pageBridge.updateAutomation(draft.active === now.active ? { ...input, active: undefined } : input);
      if (!task) return false;
      this.#emptied = {
        name: typed.name.trim() ? undefined : stored?.name,
        prompt: typed.prompt.trim() ? undefined : stored?.prompt,
      };
    }
    return { ...typed, id: task.id };
  }

  /** If the task was deleted elsewhere, the form closes, unless it has unsaved changes. */
  #followStore(): void {
    const { id, name } = this.draft;
    if (!id) return;
    const now = this.#findStored();
    if (now) {
      this.text.follow(now);
    } else if (!this.text.isTyped) {
      toast.info(`“${name}”已被删除`);
      this.#close();
    }
  }

  #close(): void {
    const { draft } = this.#store.get(automationEditorAtom);
    if (draft && FORMS.get(draft) === this) this.#store.set(automationEditorAtom, CLOSED_AUTOMATION_EDITOR);
  }
}
