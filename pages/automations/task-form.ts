// The state of the editor from opening to closing: the form, and the requests that save it. It exists as long as the
// editor's cell contains its draft, even while another view is shown.
import type { Automation } from "@velmora/shared/types/automation.ts";
import { oneAtATime } from "@velmora/shared/utils/one-at-a-time.ts";
import { atom } from "jotai";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { showKeptNotice } from "../drafts/use-draft.ts";
import { isSameData, meetStored } from "../rules/draft-meeting.ts";
import {
  type AutomationDraft,
  automationEditorAtom,
  automationsAtom,
  CLOSED_AUTOMATION_EDITOR,
  toAutomationDraft,
} from "../state/automations.ts";
import { forgetKeptDraft, keepDraft, readKeptDraft } from "../state/kept-drafts.ts";
import { askWhichVersion } from "../ui/ask-which-version.ts";
import {
  automationDraftFingerprint,
  hasAutomationContent,
  prepareAutomationDraft,
  toAutomationUpdateInput,
  withScheduleType,
} from "./automation-draft.ts";

const AUTOSAVE_MS = 500;
const JUST_SAVED_MS = 3000;

/** "settled" means that the last save was a while ago. */
export type SaveStatus = "idle" | "dirty" | "saving" | "saved" | "settled" | "error";

interface KeptTask {
  read?: AutomationDraft;
  typed: AutomationDraft;
}

const FORMS = new WeakMap<AutomationDraft, TaskForm>();

/** Returns the form that this draft belongs to, or a new form if the draft was created elsewhere. */
export function formOf(store: Store, draft: AutomationDraft): TaskForm {
  const form = FORMS.get(draft) ?? new TaskForm(store, draft);
  FORMS.set(draft, form);
  return form;
}

export class TaskForm {
  readonly key = crypto.randomUUID();
  readonly statusAtom = atom<SaveStatus>("idle");
  /** Whether a run that was started in this editor is in progress. */
  readonly runningAtom = atom(false);
  readonly openedName: string;
  readonly #store: Store;
  #draft: AutomationDraft;
  /** The draft as it was last saved, and the task as it was last received from the core. */
  #saved: AutomationDraft | undefined;
  #stored: AutomationDraft | undefined;
  readonly #inTurn = oneAtATime();
  #isSaving = false;
  #hasSaved = false;
  #isShown = false;
  /** Set when both the person and somebody else have changed the task's text, until the person chooses one. */
  #disputed: AutomationDraft | undefined;
  /** The task was deleted elsewhere, and the person hasn't yet said whether they want their text back. */
  #isGone = false;
  #autosave: ReturnType<typeof setTimeout> | undefined;
  #settling: ReturnType<typeof setTimeout> | undefined;

  constructor(store: Store, draft: AutomationDraft) {
    this.#store = store;
    this.openedName = draft.name;
    this.#draft = withScheduleType(draft, draft.scheduleType);
    if (!draft.id) return;
    this.#saved = this.#draft;
    this.#stored = draft;
  }

  /** A deleted task can't be opened again, so its text is kept for the next new task. */
  get #place(): string {
    return `automation:${(!this.#isGone && this.#draft.id) || "new"}`;
  }

  get draft(): AutomationDraft {
    return this.#draft;
  }

  /** Called when the editor appears. The returned function is called when it closes, and saves what is pending. */
  show(): () => void {
    this.#isShown = true;
    this.#followStore();
    this.#restoreKept();
    const off = this.#store.sub(automationsAtom, () => this.#followStore());
    const onPageHide = () => {
      this.#keep();
      // A new task isn't saved here: if the request to create it has already been sent, there would be two tasks.
      if (this.#draft.id) void this.save();
    };
    globalThis.addEventListener?.("pagehide", onPageHide);
    return () => {
      off();
      globalThis.removeEventListener?.("pagehide", onPageHide);
      this.#isShown = false;
      void this.save().then(() => this.#keep() && !this.#isShown && showKeptNotice());
    };
  }

  /**
   * Keeps unsaved changes until the task, or the form for a new task, is opened again. Returns whether there were any.
   */
  #keep(): boolean {
    const { prompt } = this.#draft;
    const isNewText = prompt.trim() !== "" && prompt !== this.#saved?.prompt;
    const isLost = this.#isChanged() && (isNewText || hasAutomationContent(this.#draft));
    const read = this.#isGone ? undefined : (this.#disputed ?? this.#saved);
    if (isLost) keepDraft(this.#place, { read, typed: this.#draft } satisfies KeptTask);
    return isLost;
  }

  #restoreKept(): void {
    const kept = readKeptDraft(this.#place) as KeptTask | null;
    if (typeof kept?.typed?.prompt !== "string" || (this.#saved && this.#isChanged())) return;
    const now = this.#saved;
    this.#saved = kept.read;
    this.#setDraft({ ...kept.typed, id: this.#draft.id });
    if (now) this.#meet(now);
    this.change({});
  }

  /**
   * Updates the text while the person types. It is only saved when the field loses the focus, so that no run gets an
   * incomplete text.
   */
  write(prompt: string): void {
    this.#setDraft({ ...this.#draft, prompt });
    if (hasAutomationContent(this.#draft) && this.#isChanged()) this.#setStatus("dirty");
    else this.#settleIfUnsaved();
  }

  change(fields: Partial<AutomationDraft>): void {
    this.#setDraft({ ...this.#draft, ...fields });
    if (!hasAutomationContent(this.#draft)) return;
    clearTimeout(this.#autosave);
    if (this.#isChanged() || this.#isSaving) {
      this.#setStatus("dirty");
      this.#autosave = setTimeout(() => this.save(), AUTOSAVE_MS);
    } else this.#settleIfUnsaved();
  }

  /**
   * Waits for earlier saves, then saves the current form. Returns the id of the stored task, or undefined if there is
   * none or if saving failed.
   */
  save(): Promise<string | undefined> {
    clearTimeout(this.#autosave);
    return this.#inTurn(() => this.#saveNow());
  }

  async #saveNow(): Promise<string | undefined> {
    if (this.#disputed || this.#isGone) return undefined;
    const typed = this.#draft;
    if (!hasAutomationContent(typed) || !this.#isChanged()) {
      this.#settleIfUnsaved();
      return typed.id;
    }
    this.#isSaving = true;
    this.#setStatus("saving");
    try {
      const task = await this.#send(prepareAutomationDraft(typed));
      if (!task) {
        this.#setStatus("error");
        this.#askIfWantedBack();
        return undefined;
      }
      this.#take(task, typed);
      return task.id;
    } catch (error) {
      console.error("[定时任务] 自动保存失败:", error);
      this.#setStatus("error");
      if (this.#isShown) toast.error("自动保存失败");
      return undefined;
    } finally {
      this.#isSaving = false;
      this.#followStore();
    }
  }

  /** Returns undefined if the task was deleted elsewhere. */
  async #send({ active, ...draft }: AutomationDraft): Promise<Automation | undefined> {
    if (!draft.id) return pageBridge.createAutomation({ ...draft, active });
    const input = toAutomationUpdateInput({ ...draft, active }, draft.id);
    // The switch is only sent if the person has changed it, because the scheduler may have switched the task off in the
    // meantime.
    return pageBridge.updateAutomation(active === this.#stored?.active ? { ...input, active: undefined } : input);
  }

  #take(task: Automation, typed: AutomationDraft): void {
    const { id } = task;
    forgetKeptDraft(this.#place);
    this.#saved = { ...typed, id };
    // Remembers the switch as it was sent. If the stored value differs, it was changed elsewhere.
    this.#stored = { ...toAutomationDraft(task), active: prepareAutomationDraft(typed).active };
    this.#hasSaved = true;
    this.#setDraft({ ...this.#draft, id, ...(this.#draft.name === typed.name && { name: task.name }) });
    this.#setStatus(this.#isChanged() && hasAutomationContent(this.#draft) ? "dirty" : "saved");
  }

  /**
   * Updates the form after the scheduler or an agent has changed the task. If it was deleted, the form closes, unless it
   * has unsaved changes.
   */
  #followStore(): void {
    const task = this.#store.get(automationsAtom).find(({ id }) => id === this.#draft.id);
    const known = this.#stored;
    if (!known || !this.#saved || this.#isSaving) return;
    if (!task) {
      if (this.#isShown && !this.#isChanged()) this.#closeDeleted();
      return;
    }
    const stored = toAutomationDraft(task);
    if (automationDraftFingerprint(stored) === automationDraftFingerprint(known)) return;
    this.#stored = stored;
    // The switch may have been changed in the form since the last save.
    if (!this.#isChanged() || stored.active !== known.active) this.#draft = { ...this.#draft, active: stored.active };
    this.#meet(withScheduleType(stored, stored.scheduleType));
  }

  /** Fields that the person hasn't changed get the current values of the task. */
  #meet(now: AutomationDraft): void {
    const read = this.#saved;
    const draft: Record<string, unknown> = { ...this.#draft };
    for (const key of Object.keys({ ...now, ...draft }) as (keyof AutomationDraft)[]) {
      const outcome = meetStored<unknown>({ read: read?.[key], now: now[key], typed: draft[key] }, isSameData);
      if (outcome === "take" && key !== "active") draft[key] = now[key];
      if (outcome === "ask" && key === "prompt") this.#disputed = read;
    }
    this.#saved = now;
    this.#setDraft(draft as unknown as AutomationDraft);
    if (this.#disputed) this.#ask(now);
  }

  #ask(now: AutomationDraft): void {
    const settle = (draft: AutomationDraft) => {
      this.#disputed = undefined;
      this.change(draft);
      void this.save();
    };
    askWhichVersion({
      id: this.#place,
      name: now.name,
      keepMine: () => settle(this.#draft),
      takeTheirs: () => settle({ ...this.#draft, prompt: now.prompt }),
    });
  }

  #askIfWantedBack(): void {
    this.#isGone = true;
    const { name, id } = this.#draft;
    askWhichVersion({
      id: `automation:${id}`,
      name,
      isGone: true,
      keepMine: () => {
        this.#isGone = false;
        this.#saved = undefined;
        this.#stored = undefined;
        this.change({ id: undefined });
        void this.save();
      },
      takeTheirs: () => {
        forgetKeptDraft(this.#place);
        this.#isGone = false;
        this.#saved = this.#draft;
        if (this.#isShown) this.#store.set(automationEditorAtom, CLOSED_AUTOMATION_EDITOR);
      },
    });
  }

  #closeDeleted(): void {
    toast.info(`“${this.#draft.name}”已被删除`);
    this.#store.set(automationEditorAtom, CLOSED_AUTOMATION_EDITOR);
  }

  #isChanged(): boolean {
    return !this.#saved || automationDraftFingerprint(this.#draft) !== automationDraftFingerprint(this.#saved);
  }

  #setDraft(draft: AutomationDraft): void {
    this.#draft = draft;
    FORMS.set(draft, this);
    const { draft: inCell } = this.#store.get(automationEditorAtom);
    if (inCell && FORMS.get(inCell) === this) this.#store.set(automationEditorAtom, { open: true, draft });
  }

  /** Updates the status if the form is equal to the stored task again. */
  #settleIfUnsaved(): void {
    const status = this.#store.get(this.statusAtom);
    if (this.#isChanged() || (status !== "dirty" && status !== "error")) return;
    this.#setStatus(this.#hasSaved ? "settled" : "idle");
  }

  #setStatus(status: SaveStatus): void {
    clearTimeout(this.#settling);
    this.#store.set(this.statusAtom, status);
    if (status === "saved") this.#settling = setTimeout(() => this.#setStatus("settled"), JUST_SAVED_MS);
  }
}
