// The editing of one file in a preview: its draft, and when that is written. The state lies in the shared store, where the next
// preview of the file finds it, even while this one's last save is still under way.
import type { ResolvedTextFile } from "@velmora/shared/types/files.ts";
import {
  createPreviewEditorState,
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
  /** A save that the person asked for is under way. */
  saving: boolean;
  /** Editing has ended, and the draft stands for the file until it is written. */
  isLeaving: boolean;
}

interface DraftEditorOptions {
  sessionId: string;
  cacheKey: string;
  /** The file is no longer what previews show. Its content comes along where it is known. */
  onFileChanged(file?: ResolvedTextFile): void;
  /** A save has failed, and there is no editor on the screen to say so. */
  onUnseenFailure(): void;
  /** Another program has changed or removed the file under the draft. Nothing is written until the person has chosen. */
  onConflict(ways: Record<"keepMine" | "takeTheirs", () => void>, isGone: boolean): void;
}

export class DraftEditor {
  readonly #options: DraftEditorOptions;
  readonly #epoch: number;
  readonly #listeners = new Set<() => void>();
  /** Counts when the store has let the state go. */
  #ownState = createPreviewEditorState();
  #view: EditorView;
  #autosave?: ReturnType<typeof setTimeout>;
  #savedShown?: ReturnType<typeof setTimeout>;

  constructor(options: DraftEditorOptions) {
    this.#options = options;
    this.#epoch = getSessionPreviewEpoch(options.sessionId);
    const { editing, sourceMode, draft } = this.state;
    this.#view = { editing, sourceMode, draft, saveStatus: "idle", saving: false, isLeaving: false };
  }

  get state(): PreviewEditorState {
    const { sessionId, cacheKey } = this.#options;
    return (!this.#isForgotten && getPreviewEditorState(sessionId, cacheKey)) || this.#ownState;
  }

  readonly getView = (): EditorView => this.#view;

  /** The editor is on the screen as long as somebody listens. When it goes, what is unsaved is written. */
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    this.#scheduleAutosave();
    return () => {
      this.#listeners.delete(listener);
      clearTimeout(this.#autosave);
      if (this.state.editing) void this.#save();
    };
  };

  /** Where the person is in the text. Nothing is drawn anew for it. */
  remember(change: Partial<PreviewEditorState>): void {
    this.#ownState = { ...this.state, ...change };
    if (!this.#isForgotten) storePreviewEditorState(this.#options.sessionId, this.#options.cacheKey, this.#ownState);
  }

  /** The file is read afresh: what is shown may be older than what the first letter would replace. */
  async enterEdit(shown: { path: string; raw: string }, scroll: ScrollOffsets): Promise<void> {
    if (!this.hasChanges) {
      const file = await pageBridge.resolveAndReadFile(shown.path, this.#access).catch(() => null);
      if (this.#listeners.size === 0 || this.state.editing) return;
      if (file?.resolvedPath !== shown.path || file.isBinary || file.isNotUtf8) return this.#options.onFileChanged();
      this.#take(file);
      if (file.content !== shown.raw) this.#options.onFileChanged(file);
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

  /** What was loaded while editing replaces a draft without changes, and never one with. */
  adoptLoadedContent(file: ResolvedTextFile): void {
    const { editing, file: edited } = this.state;
    if (!editing || this.hasChanges || file.resolvedPath !== edited?.path || file.content === edited.raw) return;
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
    return { filePath: file.path, content: toFileText(draft, file.raw), draft };
  }

  saveAtOnce(): void {
    const text = this.unsaved();
    if (!text) return;
    const { filePath, content } = text;
    // The closing may be held back, and the page go on.
    const isSaved = pageBridge.writeTextFileSync({ filePath, content, access: this.#access, mayCreate: true });
    if (isSaved) this.#noteSaved(text);
  }

  get #access() {
    return { sessionId: this.#options.sessionId };
  }

  get #isForgotten(): boolean {
    return this.#epoch !== getSessionPreviewEpoch(this.#options.sessionId);
  }

  #take({ resolvedPath, content }: ResolvedTextFile): void {
    const draft = toEditorText(content);
    this.remember({ draft, lastSavedDraft: draft, file: { path: resolvedPath, raw: content } });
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

  /** Writes the draft as it is when the save's turn has come. */
  #save(mayCreate = false): Promise<SaveOutcome> {
    return runSerializedPreviewSave(this.#options.sessionId, this.#options.cacheKey, async () => {
      const text = this.unsaved();
      if (!text) {
        if (this.#view.saveStatus === "error") this.#show({ saveStatus: "idle" });
        return "saved";
      }
      this.#show({ saveStatus: "saving" });
      if (!mayCreate && (await this.#isHeldBack(text))) {
        this.#show({ saveStatus: "error" });
        return "asked";
      }
      const isSaved = await pageBridge
        .writeTextFile(text.filePath, text.content, this.#access, mayCreate)
        .catch((error) => {
          console.error("[DiffTabContent] Markdown save failed:", error);
          return false;
        });
      const outcome = isSaved ? "saved" : "failed";
      if (this.#isForgotten) return outcome;
      if (isSaved) this.#noteSaved(text);
      else this.#show({ saveStatus: "error" });
      if (!isSaved && (this.#listeners.size === 0 || !this.state.editing)) this.#options.onUnseenFailure();
      return outcome;
    });
  }

  /** Asks the person when the file is gone, or holds neither what the draft began with nor what it would become. */
  async #isHeldBack({ filePath, content }: { filePath: string; content: string }): Promise<boolean> {
    const found = await pageBridge.resolveAndReadFile(filePath, this.#access).catch(() => null);
    const theirs = found?.resolvedPath === filePath ? found.content : undefined;
    const isGone = theirs === undefined && (await this.#isMissing(filePath));
    const isKnown = theirs === undefined || [this.state.file?.raw, content].includes(theirs);
    if ((isKnown && !isGone) || this.#isForgotten) return false;
    const keepMine = async () => {
      if (theirs !== undefined) {
        this.remember({ lastSavedDraft: toEditorText(theirs), file: { path: filePath, raw: theirs } });
      }
      if ((await this.#save(isGone)) === "failed") this.#options.onUnseenFailure();
    };
    // The reload brings it.
    const takeTheirs = () => {
      this.remember({ lastSavedDraft: this.state.draft });
      markUnsaved(this);
      this.#show({ saveStatus: "idle" });
      this.#options.onFileChanged();
    };
    this.#options.onConflict({ keepMine, takeTheirs }, isGone);
    return true;
  }

  async #isMissing(path: string): Promise<boolean> {
    const missing = await pageBridge.filterMissingFilePaths([path], this.#access).catch(() => []);
    return missing.length > 0;
  }

  #noteSaved({ filePath, content, draft }: NonNullable<ReturnType<DraftEditor["unsaved"]>>): void {
    this.remember({ lastSavedDraft: draft, file: { path: filePath, raw: content } });
    markUnsaved(this);
    // Without an editor on the screen, the file may change again before anybody looks at it.
    this.#options.onFileChanged(this.#listeners.size > 0 ? { resolvedPath: filePath, content } : undefined);
    this.#show({ saveStatus: "saved" });
    clearTimeout(this.#savedShown);
    this.#savedShown = setTimeout(() => {
      if (this.#view.saveStatus === "saved") this.#show({ saveStatus: "idle" });
    }, SAVED_SHOWN_MS);
  }
}
