// Edits one file in a preview: manages its draft, and when it is saved. The state is in a shared store, so that the
// next preview of the file can use it, even while the last save of this one is still running.
import type { ResolvedTextFile } from "@velmora/shared/types/files.ts";
import { meetStored } from "../../rules/draft-meeting.ts";
import { forgetKeptDraft, keepDraft, readKeptDraft } from "../../state/kept-drafts.ts";
import {
  createPreviewEditorState,
  type EditedFile,
  getPreviewEditorState,
  getSessionPreviewEpoch,
  type PreviewEditorState,
  runSerializedPreviewSave,
  type ScrollOffsets,
  storePreviewEditorState,
} from "../preview-editors.ts";
import { markUnsaved, type SaveOutcome } from "../unsaved-drafts.ts";
import { toEditorText, toFileText } from "./text-shape.ts";

const AUTOSAVE_MS = 1500;
const SAVED_SHOWN_MS = 1500;

export interface EditorView extends Pick<PreviewEditorState, "editing" | "sourceMode" | "draft"> {
  saveStatus: "idle" | "saving" | "saved" | "error";
  /** Whether a save that the person has requested is running. */
  saving: boolean;
  /** Whether editing has ended but the draft isn't saved yet. Until then, the draft is shown instead of the file. */
  isLeaving: boolean;
}

interface DraftEditorOptions {
  sessionId: string;
  cacheKey: string;
  /** Called after the file has changed, so that previews load it again. `file` is its new content, if that is known. */
  onFileChanged(file?: ResolvedTextFile): void;
  /** Called if a save has failed while the editor isn't shown. */
  onUnseenFailure(): void;
  /**
   * Called if another program has changed or deleted the file. Nothing is saved until the person has chosen a version.
   */
  onConflict(ways: Record<"keepMine" | "takeTheirs", () => void>, isGone: boolean): void;
}

export class DraftEditor {
  readonly #options: DraftEditorOptions;
  readonly #epoch: number;
  readonly #listeners = new Set<() => void>();
  /** A copy that is used after the state was deleted from the shared store. */
  #ownState = createPreviewEditorState();
  #view: EditorView;
  #autosave?: ReturnType<typeof setTimeout>;
  #savedShown?: ReturnType<typeof setTimeout>;

  constructor(options: DraftEditorOptions) {
    this.#options = options;
    this.#epoch = getSessionPreviewEpoch(options.sessionId);
    this.#restoreKept();
    const { editing, sourceMode, draft } = this.state;
    this.#view = { editing, sourceMode, draft, saveStatus: "idle", saving: false, isLeaving: false };
  }

  get sessionId(): string {
    return this.#options.sessionId;
  }

  get state(): PreviewEditorState {
    const { sessionId, cacheKey } = this.#options;
    return (!this.#isForgotten && getPreviewEditorState(sessionId, cacheKey)) || this.#ownState;
  }

  readonly getView = (): EditorView => this.#view;

  /** The editor is shown as long as it has a listener. When the last one is removed, unsaved text is saved. */
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    if (this.hasChanges) markUnsaved(this);
    this.#scheduleAutosave();
    return () => {
      this.#listeners.delete(listener);
      clearTimeout(this.#autosave);
      if (this.state.editing) void this.#save();
    };
  };

  /** Stores the cursor and scroll positions without rendering anything. */
  remember(change: Partial<PreviewEditorState>): void {
    this.#ownState = { ...this.state, ...change };
    if (!this.#isForgotten) storePreviewEditorState(this.#options.sessionId, this.#options.cacheKey, this.#ownState);
  }

  /** Starts editing. The file is read again first, because the shown text may be outdated. */
  async enterEdit(shown: { path: string; stamp?: string }, scroll: ScrollOffsets): Promise<void> {
    if (!this.hasChanges && !this.#restoreKept()) {
      const file = await pageBridge.resolveAndReadFile(shown.path, this.#access).catch(() => null);
      if (this.#listeners.size === 0 || this.state.editing) return;
      if (file?.resolvedPath !== shown.path || file.isBinary || file.isNotUtf8) return this.#options.onFileChanged();
      this.#take(file);
      if (file.stamp !== shown.stamp) this.#options.onFileChanged(file);
    }
    const places = { richScroll: scroll, sourceScroll: scroll };
    this.remember({ ...places, richSelection: null, sourceSelection: null, editing: true, sourceMode: false });
    this.#show({ saveStatus: "idle" });
    this.#scheduleAutosave();
  }

  changeDraft(draft: string): void {
    this.remember({ draft });
    markUnsaved(this);
    this.#show();
    this.#scheduleAutosave();
  }

  /** Uses the new content of the file, unless the draft has changes. */
  async adoptLoadedContent(loaded: ResolvedTextFile): Promise<void> {
    // The separate window of this file may have been closed with an unsaved draft.
    if (this.#restoreKept()) {
      this.#show();
      return this.#scheduleAutosave();
    }
    const { editing, file: edited } = this.state;
    if (!editing || this.hasChanges || loaded.resolvedPath !== edited?.path || loaded.stamp === edited.stamp) return;
    const file = loaded.isCut ? await pageBridge.resolveAndReadFile(edited.path, this.#access) : loaded;
    if (!file || this.hasChanges) return;
    this.#take(file);
    this.#show();
  }

  toggleSourceMode(): void {
    const { sourceMode, richScroll, sourceScroll } = this.state;
    this.remember({
      sourceMode: !sourceMode,
      ...(sourceMode ? { richScroll: sourceScroll } : { sourceScroll: richScroll }),
    });
    this.#show();
  }

  exitEdit(): void {
    clearTimeout(this.#autosave);
    this.remember({ editing: false, sourceMode: false });
    this.#show({ saveStatus: "idle", isLeaving: this.hasChanges });
    void this.#save().then(() => this.#show({ isLeaving: false }));
  }

  async saveNow(): Promise<SaveOutcome> {
    clearTimeout(this.#autosave);
    this.#show({ saving: true });
    const outcome = await this.#save();
    this.#show({ saving: false });
    return outcome;
  }

  get hasChanges(): boolean {
    const { draft, lastSavedDraft } = this.state;
    return draft !== lastSavedDraft && !this.#isForgotten;
  }

  unsaved() {
    const { draft, file } = this.state;
    if (!file || !this.hasChanges) return undefined;
    return { filePath: file.path, content: toFileText(draft, file.raw), stamp: file.stamp, draft };
  }

  /**
   * Saves synchronously, for a page that is being closed. If the file was changed elsewhere, the draft is kept instead,
   * and the person is asked when they open the file again.
   */
  saveAtOnce(): void {
    const text = this.unsaved();
    if (!text) return;
    const { filePath, content, stamp, draft } = text;
    const saved = pageBridge.writeTextFileSync({ filePath, content, access: this.#access, mayCreate: true, stamp });
    // The page may stay open after all, so the state has to be correct.
    if (saved) this.#noteSaved(text, saved);
    else keepDraft(this.#options.cacheKey, { draft, file: this.state.file } satisfies KeptDraft);
  }

  get #access() {
    return { sessionId: this.#options.sessionId };
  }

  get #isForgotten(): boolean {
    return this.#epoch !== getSessionPreviewEpoch(this.#options.sessionId);
  }

  #take({ resolvedPath, content, stamp }: ResolvedTextFile): void {
    const draft = toEditorText(content);
    this.remember({ draft, lastSavedDraft: draft, file: { path: resolvedPath, raw: content, stamp } });
  }

  /** Continues with a draft that another page couldn't save. Returns whether there was one. */
  #restoreKept(): boolean {
    const kept = this.hasChanges ? null : readKeptDraft(this.#options.cacheKey);
    if (!isKeptDraft(kept)) return false;
    const { draft, file } = kept;
    this.remember({ editing: true, draft, lastSavedDraft: toEditorText(file.raw), file });
    return true;
  }

  #show(change: Partial<EditorView> = {}): void {
    const { editing, sourceMode, draft } = this.state;
    this.#view = { ...this.#view, editing, sourceMode, draft, ...change };
    for (const listener of this.#listeners) listener();
  }

  #scheduleAutosave(): void {
    clearTimeout(this.#autosave);
    if (this.state.editing) this.#autosave = setTimeout(() => void this.#save(), AUTOSAVE_MS);
  }

  /** Saves the draft after earlier saves have finished, in its state at that time. */
  #save(mayCreate = false): Promise<SaveOutcome> {
    return runSerializedPreviewSave(this.#options.sessionId, this.#options.cacheKey, async () => {
      const text = this.unsaved();
      if (!text) {
        if (this.#view.saveStatus === "error") this.#show({ saveStatus: "idle" });
        return "saved";
      }
      this.#show({ saveStatus: "saving" });
      const outcome = await this.#write(text, mayCreate);
      if (this.#isForgotten || outcome === "saved") return outcome;
      this.#show({ saveStatus: "error" });
      const isSeen = this.#listeners.size > 0 && this.state.editing;
      if (outcome === "failed" && !isSeen) this.#options.onUnseenFailure();
      return outcome;
    });
  }

  async #write(text: UnsavedText, mayCreate: boolean): Promise<SaveOutcome> {
    const { filePath, content, stamp } = text;
    const saved = await pageBridge.writeTextFile(filePath, content, this.#access, mayCreate, stamp).catch((error) => {
      console.error("[DiffTabContent] Markdown save failed:", error);
      return false as const;
    });
    if (this.#isForgotten) return saved ? "saved" : "failed";
    return saved ? this.#noteSaved(text, saved) : this.#meetStored(text, mayCreate);
  }

  /**
   * Called if nothing was written, because writing failed or because the file has changed since the draft was started.
   */
  async #meetStored(text: UnsavedText, mayCreate: boolean): Promise<SaveOutcome> {
    const { filePath, content, stamp } = text;
    const found = await pageBridge.resolveAndReadFile(filePath, this.#access).catch(() => null);
    const theirs = found?.resolvedPath === filePath ? found : undefined;
    if (this.#isForgotten || theirs?.stamp === stamp) return "failed";
    if (!theirs && !(await this.#isMissing(filePath))) return "failed";

    const file = theirs && { path: filePath, raw: theirs.content, stamp: theirs.stamp };
    const outcome = file && meetStored({ read: this.state.file?.raw, now: file.raw, typed: content });
    if (outcome === "same") return this.#noteSaved(text, theirs!.stamp);
    if (outcome === "write") {
      this.remember({ file });
      return this.#write({ ...text, stamp: file!.stamp }, mayCreate);
    }
    const keepMine = async () => {
      if (file) this.remember({ lastSavedDraft: toEditorText(file.raw), file });
      if ((await this.#save(!file)) === "failed") this.#options.onUnseenFailure();
    };
    // The preview loads the stored text.
    const takeTheirs = () => {
      this.remember({ lastSavedDraft: this.state.draft });
      this.#noteSettled();
      this.#show({ saveStatus: "idle" });
      this.#options.onFileChanged();
    };
    this.#options.onConflict({ keepMine, takeTheirs }, !file);
    return "asked";
  }

  async #isMissing(path: string): Promise<boolean> {
    const missing = await pageBridge.filterMissingFilePaths([path], this.#access).catch(() => []);
    return missing.length > 0;
  }

  #noteSettled(): void {
    markUnsaved(this);
    forgetKeptDraft(this.#options.cacheKey);
  }

  #noteSaved({ filePath, content, draft }: UnsavedText, stamp: string): "saved" {
    this.remember({ lastSavedDraft: draft, file: { path: filePath, raw: content, stamp } });
    this.#noteSettled();
    // The content is only passed on while the editor is shown. Otherwise the file could change again before it is
    // opened.
    this.#options.onFileChanged(this.#listeners.size > 0 ? { resolvedPath: filePath, content, stamp } : undefined);
    this.#show({ saveStatus: "saved" });
    clearTimeout(this.#savedShown);
    this.#savedShown = setTimeout(() => {
      if (this.#view.saveStatus === "saved") this.#show({ saveStatus: "idle" });
    }, SAVED_SHOWN_MS);
    return "saved";
  }
}

type UnsavedText = NonNullable<ReturnType<DraftEditor["unsaved"]>>;

interface KeptDraft {
  draft: string;
  file?: EditedFile;
}

function isKeptDraft(value: unknown): value is Required<KeptDraft> {
  const { draft, file } = (value ?? {}) as Partial<KeptDraft>;
  return [draft, file?.path, file?.raw, file?.stamp].every((part) => typeof part === "string");
}
