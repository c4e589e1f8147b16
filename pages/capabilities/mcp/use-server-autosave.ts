// Saves an existing server a moment after its form has changed. No way of leaving the form loses a change.
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { showTitledFailure } from "../parts/failures.ts";
import type { NamedMcpEntry, StoredMcpEntry } from "./mcp-entries.ts";
import { changeWorkspaceMcpServer } from "./workspace-mcp.ts";

const DELAY_MS = 600;
const SAVED_SHOWN_MS = 3000;

export type AutosaveState = "idle" | "saved" | "error";

interface ServerAutosave {
  state: AutosaveState;
  /** Without an entry, the form is not valid: what was waiting is dropped. */
  schedule(entry: StoredMcpEntry | undefined): void;
  /** Saves what is waiting, and ends when the last save has. Never rejects. */
  flush(): Promise<void>;
}

export function useServerAutosave(
  workspaceSlug: string,
  server: NamedMcpEntry | undefined,
  onSwitched: () => void,
): ServerAutosave {
  const [state, setState] = useState<AutosaveState>("idle");
  const waiting = useRef<{ entry: StoredMcpEntry; timer?: number }>(undefined);
  const lastSave = useRef(Promise.resolve());
  const savedEnabled = useRef(server?.entry.enabled);
  const isShown = useRef(false);

  const takeWaiting = () => {
    const { entry, timer } = waiting.current ?? {};
    clearTimeout(timer);
    waiting.current = undefined;
    return entry;
  };
  const saveWaiting = ({ keepsFailed }: { keepsFailed: boolean }) => {
    const entry = takeWaiting();
    if (!entry || !server) return lastSave.current;
    const save: Promise<void> = changeWorkspaceMcpServer(workspaceSlug, server.name, () => entry).then(
      () => {
        if (lastSave.current !== save || !isShown.current) return;
        if (entry.enabled !== savedEnabled.current) onSwitched();
        savedEnabled.current = entry.enabled;
        if (!waiting.current) setState("saved");
      },
      (error) => {
        if (lastSave.current !== save) return console.error("[MCP 表单] 自动保存失败:", error);
        showTitledFailure("[MCP 表单] 自动保存失败:", error, "自动保存失败", "");
        setState("error");
        if (keepsFailed) waiting.current ??= { entry };
      },
    );
    lastSave.current = save;
    return save;
  };

  const flush = () => saveWaiting({ keepsFailed: false });
  const leave = useEffectEvent(flush);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
      void leave();
    };
  }, []);

  useEffect(() => {
    if (state !== "saved") return;
    const timer = setTimeout(() => setState("idle"), SAVED_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [state]);

  return {
    state,
    flush,
    schedule(entry) {
      takeWaiting();
      if (!entry || !isShown.current) return;
      setState("idle");
      // What can't be saved now gets one more try when the form is left.
      waiting.current = { entry, timer: window.setTimeout(() => saveWaiting({ keepsFailed: true }), DELAY_MS) };
    },
  };
}
