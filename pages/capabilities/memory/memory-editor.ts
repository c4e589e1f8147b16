// Opens and saves the memory files of a workspace. Changes are saved after a pause in the typing, and before another
// file is opened. A text that can't be saved stays in the editor, and is restored when the panel is opened again.
import type { FileReadResult, FileTreeNode } from "@velmora/shared/types/skill.ts";
import type { WorkspaceMemorySummary } from "@velmora/shared/types/workspace.ts";
import { oneAtATimeByKey } from "@velmora/shared/utils/one-at-a-time.ts";
import { toast } from "sonner";
import { saveTyped } from "../../drafts/save-typed.ts";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { forgetKeptDraft, keepDraft, readKeptDraft } from "../../state/kept-drafts.ts";
import { showFailure, showTitledFailure } from "../../ui/failures.ts";
import { INSTRUCTION_FILE, type MemoryFile, readMemoryFile, readMemoryText, writeMemoryFile } from "./memory-files.ts";

const AUTOSAVE_MS = 800;
const SAVING_SHOWN_MS = 450;
const FAILURE_NOTICE = "memory-not-saved";

export interface OpenMemoryFile extends MemoryFile {
  text: string;
  isText: boolean;
  /**
   * The text of the file as the editor last read it. Undefined if the file was deleted. All states of an open file
   * share this object.
   */
  stored: { text?: string };
}

export interface MemoryState {
  summary?: WorkspaceMemorySummary;
  tree: FileTreeNode[];
  file?: OpenMemoryFile;
  loading: boolean;
  reading: boolean;
  saving: boolean;
}

export interface MemoryEditor {
  getState(): MemoryState;
  subscribe(listener: () => void): () => void;
  /** Loads the workspace. The returned function saves pending changes and stops the editor. */
  start(): () => void;
  open(file: MemoryFile): Promise<void>;
  refresh(): Promise<void>;
  edit(text: string): void;
  save(): Promise<void>;
  /** Called after files have changed on disk. Reloads the text if the person hasn't changed it. */
  follow(): void;
  /** Called before the page closes. What can't be saved then is restored when the panel is opened again. */
  saveAtOnce(): void;
}

/** One queue for each workspace. A panel that opens only reads after the previous one has finished writing. */
const inTurn = oneAtATimeByKey();

export function createMemoryEditor(slug: string): MemoryEditor {
  /** There is at most one draft, since no other file opens while a text is unsaved. */
  const place = `memory:${slug}`;
  let state: MemoryState = { tree: [], loading: true, reading: false, saving: false };
  const listeners = new Set<() => void>();
  let isStarted = false;
  let isDirty = false;
  /** Whether the last save failed and the person was told. */
  let isFailing = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastWrite = Promise.resolve(true);
  let lastRead = 0;
  let shownSaves = 0;

  function set(changes: Partial<MemoryState>): void {
    state = { ...state, ...changes };
    for (const listener of listeners) listener();
  }

  async function readOverview(): Promise<Pick<MemoryState, "summary" | "tree">> {
    const [summary, tree] = await Promise.all([
      pageBridge.getWorkspaceMemorySummary(slug),
      pageBridge.listWorkspaceAutoMemoryFiles(slug),
    ]);
    return { summary, tree };
  }

  /** Returns false if the file was changed too, and the person has to choose between the two texts. */
  async function store(file: OpenMemoryFile): Promise<boolean> {
    const { stored } = file;
    const goOn = (text: string) => {
      stored.text = text;
      if (!isDirty) forgetKeptDraft(place);
      if (!isDirty && text !== file.text && state.file?.stored === stored) set({ file: { ...state.file, text } });
    };
    const text = await saveTyped({
      id: `${place}/${file.relativePath}`,
      name: file.relativePath,
      read: stored.text,
      typed: file.text,
      write: (typed, expected) => writeMemoryFile(slug, file, typed, expected),
      load: () => readMemoryText(slug, file),
      keepMine(now) {
        stored.text = now;
        void write("保存");
      },
      takeTheirs(now) {
        isDirty = false;
        if (now !== undefined) return goOn(now);
        forgetKeptDraft(place);
        void read(INSTRUCTION_FILE);
      },
    });
    if (text === undefined) return false;
    goOn(text);
    return true;
  }

  function markDirty(): void {
    isDirty = true;
    clearTimeout(timer);
    // After a failure, further attempts don't show a notice.
    const autosave = () => (isFailing ? write() : showSaving(write("自动保存"), SAVING_SHOWN_MS));
    if (isStarted) timer = setTimeout(autosave, AUTOSAVE_MS);
  }

  /** Saves the current text of the file, after earlier saves. A failure is only shown if `name` is given. */
  function write(name?: "自动保存" | "保存"): Promise<boolean> {
    const file = state.file!;
    clearTimeout(timer);
    isDirty = false;
    keepDraft(place, file);
    const writing: Promise<boolean> = inTurn(slug, async () => {
      try {
        if (!(await store(file))) {
          if (lastWrite === writing) isDirty = true;
          return false;
        }
      } catch (error) {
        if (name) {
          console.error(`[项目记忆] ${name}失败:`, error);
          const fallback = name === "保存" ? "这次修改没能记下" : "自动保存失败";
          toast.error(getIpcErrorMessage(error, fallback), { id: FAILURE_NOTICE });
        }
        isFailing = true;
        if (lastWrite === writing) markDirty();
        return false;
      }
      isFailing = false;
      await readOverview().then(set, (error) => console.error("[项目记忆] 刷新失败:", error));
      return true;
    });
    lastWrite = writing;
    return writing;
  }

  async function showSaving(writing: Promise<boolean>, atLeastMs: number): Promise<void> {
    shownSaves++;
    set({ saving: true });
    await Promise.all([writing, new Promise((resolve) => setTimeout(resolve, atLeastMs))]);
    set({ saving: --shownSaves > 0 });
  }

  async function flush(): Promise<boolean> {
    // Repeated, because the person may continue typing during the save.
    do {
      if (!(await (isDirty ? write("自动保存") : lastWrite))) return false;
    } while (isDirty);
    return true;
  }

  async function read(file: MemoryFile): Promise<void> {
    const number = ++lastRead;
    set({ reading: true });
    try {
      const result = await readMemoryFile(slug, file);
      if (number === lastRead) set({ file: toOpenFile(file, result) });
    } catch (error) {
      const failure = file.kind === "claude" ? "读取 AGENTS.md 失败" : "读取 auto memory 文件失败";
      if (number === lastRead) showFailure(`[项目记忆] ${failure}:`, error, failure);
    }
    if (number === lastRead) set({ reading: false });
  }

  async function load(): Promise<void> {
    try {
      const kept = readKeptFile(place);
      const [overview, file] = await Promise.all([
        readOverview(),
        kept ?? readMemoryFile(slug, INSTRUCTION_FILE).then((result) => toOpenFile(INSTRUCTION_FILE, result)),
      ]);
      if (!isStarted) return;
      set({ ...overview, file, loading: false });
      if (kept) markDirty();
    } catch (error) {
      if (isStarted) showTitledFailure("[项目记忆] 加载失败:", error, "加载项目记忆失败", "");
    }
  }

  return {
    getState: () => state,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    start() {
      isStarted = true;
      void inTurn(slug, load);
      return () => {
        isStarted = false;
        if (isDirty) void write("自动保存");
      };
    },
    async open(file) {
      if (await flush()) await read(file);
    },
    async refresh() {
      if (!(await flush())) return;
      set({ loading: true });
      try {
        set(await readOverview());
        await read(state.file ?? INSTRUCTION_FILE);
      } catch (error) {
        showTitledFailure("[项目记忆] 刷新失败:", error, "刷新项目记忆失败", "");
      }
      set({ loading: false });
    },
    edit(text) {
      if (!state.file?.isText || state.reading || state.loading) return;
      set({ file: { ...state.file, text } });
      markDirty();
    },
    follow() {
      if (!isStarted || isDirty || state.loading || state.reading) return;
      void inTurn(slug, async () => {
        const { file } = state;
        if (!file) return;
        const [overview, result] = await Promise.all([readOverview(), readMemoryFile(slug, file)]);
        if (!isStarted || isDirty || state.file !== file) return;
        const isSame = result.isText === file.isText && (result.content ?? "") === file.text;
        set(isSame ? overview : { ...overview, file: toOpenFile(file, result) });
      }).catch((error) => console.error("[项目记忆] 刷新失败:", error));
    },
    saveAtOnce() {
      if (isDirty) void write();
    },
    async save() {
      if (!state.file?.isText || state.reading) return;
      const writing = write("保存");
      await showSaving(writing, 0);
      if (await writing) toast.success("记忆文件已保存");
    },
  };
}

function readKeptFile(place: string): OpenMemoryFile | undefined {
  const kept = readKeptDraft(place) as OpenMemoryFile | null;
  return typeof kept?.text === "string" && kept.stored ? kept : undefined;
}

function toOpenFile({ kind, relativePath }: MemoryFile, { isText, content = "" }: FileReadResult): OpenMemoryFile {
  return { kind, relativePath, isText, text: content, stored: { text: content } };
}
