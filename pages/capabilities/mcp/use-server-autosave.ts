// Saves an existing server shortly after its form was changed. If a change can't be saved, it is restored when the form
// is opened again.
import { oneAtATimeByKey } from "@velmora/shared/utils/one-at-a-time.ts";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { saveTyped } from "../../drafts/save-typed.ts";
import { showKeptNotice } from "../../drafts/use-draft.ts";
import { isSameData } from "../../rules/draft-meeting.ts";
import { forgetKeptDraft, keepDraft, readKeptDraft } from "../../state/kept-drafts.ts";
import { showTitledFailure } from "../../ui/failures.ts";
import { useWindowEvent } from "../../ui/window-event.ts";
import {
  findMcpEntry,
  isSameMcpEntry,
  type McpEntryNews,
  mergeMcpEntry,
  type NamedMcpEntry,
  type StoredMcpEntry,
} from "./mcp-entries.ts";
import { changeWorkspaceMcpServer, changeWorkspaceMcpServerAtOnce, readWorkspaceMcpServers } from "./workspace-mcp.ts";

const DELAY_MS = 600;
const SAVED_SHOWN_MS = 3000;

export type AutosaveState = "idle" | "saved" | "error";

interface ServerAutosave {
  state: AutosaveState;
  /** The initial content of the form: the server, or changes that couldn't be saved earlier. */
  start?: NamedMcpEntry;
  /** Undefined means that the form is invalid. This cancels a pending save. */
  schedule(entry: StoredMcpEntry | undefined): void;
  /**
   * Goes on from the server as somebody else has changed it meanwhile. Undefined if nobody has, while changes of the
   * form aren't saved, and if the form isn't ready.
   */
  takeNewer(isReady: () => boolean): Promise<McpEntryNews | undefined>;
  /** Saves pending changes, and resolves after the last save. Never rejects. */
  flush(): Promise<void>;
}

interface Unsaved {
  /** The stored entry as the form last read it. Undefined if it was deleted and the person wants it back. */
  read?: StoredMcpEntry;
  typed: StoredMcpEntry;
}

const inTurn = oneAtATimeByKey();

export function useServerAutosave(
  workspaceSlug: string,
  server: NamedMcpEntry | undefined,
  onSwitched: () => void,
  onTakeTheirs: () => void,
): ServerAutosave {
  const place = `mcp-server:${workspaceSlug}/${server?.name}`;
  const [kept, setKept] = useState(() => (server ? (readKeptDraft(place) as Unsaved | null) : null));
  const [state, setState] = useState<AutosaveState>("idle");
  const read = useRef(kept ? kept.read : server?.entry);
  const waiting = useRef<{ entry: StoredMcpEntry; timer?: number }>(undefined);
  /** The changes that aren't saved yet, including those that are being saved. */
  const unsaved = useRef<StoredMcpEntry>(undefined);
  const lastSave = useRef(Promise.resolve());
  const savedEnabled = useRef(server?.entry.enabled);
  const isShown = useRef(false);

  const takeWaiting = () => {
    const { entry, timer } = waiting.current ?? {};
    clearTimeout(timer);
    waiting.current = undefined;
    return entry;
  };

  /** Returns false if the stored entry was changed too, and the person has to choose first. */
  const store = async (name: string, typed: StoredMcpEntry): Promise<boolean> => {
    const stored = await saveTyped({
      id: place,
      name,
      read: read.current,
      typed,
      isSame: isSameData,
      async write(_, expected) {
        let isMerged = false;
        await changeWorkspaceMcpServer(workspaceSlug, name, (now) => {
          const merged = !expected ? typed : now && mergeMcpEntry(expected, typed, now);
          isMerged = merged !== undefined;
          return merged ?? now;
        });
        return isMerged;
      },
      load: async () => findMcpEntry(await readWorkspaceMcpServers(workspaceSlug), name),
      keepMine(now) {
        read.current = now;
        waiting.current ??= { entry: typed };
        void save();
      },
      takeTheirs() {
        takeWaiting();
        unsaved.current = undefined;
        forgetKeptDraft(place);
        if (isShown.current) onTakeTheirs();
      },
    });
    if (stored) read.current = typed;
    return stored !== undefined;
  };

  const save = (): Promise<void> => {
    const entry = takeWaiting();
    if (!entry || !server) return lastSave.current;
    // Saves run one after another, because each compares with the result of the previous one.
    const saving: Promise<void> = inTurn(place, () => store(server.name, entry)).then(
      (isSaved) => {
        if (lastSave.current !== saving) return;
        if (!isSaved) return setState("error");
        if (!waiting.current) {
          forgetKeptDraft(place);
          unsaved.current = undefined;
        }
        if (!isShown.current) return;
        if (entry.enabled !== savedEnabled.current) onSwitched();
        savedEnabled.current = entry.enabled;
        if (!waiting.current) setState("saved");
      },
      (error) => {
        if (lastSave.current !== saving) return console.error("[MCP 表单] 自动保存失败:", error);
        showTitledFailure("[MCP 表单] 自动保存失败:", error, "自动保存失败", "");
        setState("error");
        // If the save failed, it is tried again when the form is closed.
        if (isShown.current) waiting.current ??= { entry };
        else showKeptNotice();
      },
    );
    lastSave.current = saving;
    return saving;
  };

  const schedule = (entry: StoredMcpEntry | undefined) => {
    const isFirst = !takeWaiting();
    unsaved.current = entry;
    if (!entry || !isShown.current) return;
    setState("idle");
    // A page that is being closed can only save if it has already read the file.
    if (isFirst) readWorkspaceMcpServers(workspaceSlug).catch(() => {});
    // Servers contain keys, which must not be written to the page's storage.
    keepDraft(place, { read: read.current, typed: entry } satisfies Unsaved, null);
    waiting.current = { entry, timer: window.setTimeout(save, DELAY_MS) };
  };

  const begin = useEffectEvent(() => kept && schedule(kept.typed));
  const leave = useEffectEvent(save);
  useEffect(() => {
    isShown.current = true;
    begin();
    return () => {
      isShown.current = false;
      void leave();
    };
  }, []);

  useWindowEvent("pagehide", () => {
    const { current: typed } = unsaved;
    if (!typed || !server) return;
    const merge = (now?: StoredMcpEntry) => now && read.current && mergeMcpEntry(read.current, typed, now);
    changeWorkspaceMcpServerAtOnce(workspaceSlug, server.name, (now) => merge(now) ?? now);
  });

  useEffect(() => {
    if (state !== "saved") return;
    const timer = setTimeout(() => setState("idle"), SAVED_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [state]);

  return {
    state,
    start: server && kept ? { ...server, entry: kept.typed } : server,
    schedule,
    async takeNewer(isReady) {
      const now = server && findMcpEntry(await readWorkspaceMcpServers(workspaceSlug), server.name);
      const before = read.current;
      if (unsaved.current || !before || !now || isSameMcpEntry(now, before) || !isReady()) return undefined;
      read.current = now;
      savedEnabled.current = now.enabled;
      setKept(null);
      return { before, now };
    },
    flush: save,
  };
}
