// Saves an existing server of a workspace while its form is edited.
import { AutoSave, NOT_SAVED } from "../../drafts/auto-save.ts";
import { showTitledFailure } from "../../ui/failures.ts";
import { isSameMcpEntry, mergeMcpEntry, type NamedMcpEntry, type StoredMcpEntry } from "./mcp-entries.ts";
import { changeMcpServerAtOnce, readMcpServerAtOnce } from "./workspace-mcp.ts";

const DELAY_MS = 600;

/** `onSwitched` is called after the server was enabled or disabled. */
export function openServerAutosave(
  workspaceSlug: string,
  { name, entry }: NamedMcpEntry,
  onSwitched: () => void,
): AutoSave<StoredMcpEntry> {
  let { enabled } = entry;
  return AutoSave.open({
    place: `mcp-server:${workspaceSlug}/${name}`,
    read: entry,
    typed: entry,
    name: () => name,
    pauseMs: DELAY_MS,
    secrets: "all",
    isSame: isSameMcpEntry,
    merge: mergeMcpEntry,
    isComplete: ({ type, command, url }) => Boolean(type === "stdio" ? command : url),
    async write(typed, expected) {
      let isWritten = false;
      await changeMcpServerAtOnce(workspaceSlug, name, (now) => {
        isWritten = !expected || (now !== undefined && isSameMcpEntry(now, expected));
        return isWritten ? typed : now;
      });
      return isWritten;
    },
    load: () => readMcpServerAtOnce(workspaceSlug, name),
    onStored(stored) {
      if (stored.enabled !== enabled) onSwitched();
      enabled = stored.enabled;
    },
    onFailure: (error) => showTitledFailure("[MCP 表单] 自动保存失败:", error, "自动保存失败", "", NOT_SAVED),
  });
}
