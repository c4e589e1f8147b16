// Saves an existing server of a workspace while its form is edited.
import { AutoSave, NOT_SAVED } from "../../drafts/auto-save.ts";
import { showTitledFailure } from "../../ui/failures.ts";
import { isSameMcpEntry, mergeMcpEntry, type NamedMcpEntry } from "./mcp-entries.ts";
import { followEntry, hasTarget, type ServerFormValues, toFormValues, toSavedEntry } from "./server-form-values.ts";
import { changeMcpServerAtOnce, readMcpServerAtOnce } from "./workspace-mcp.ts";

const DELAY_MS = 600;

/** `onSwitched` is called after the server was enabled or disabled. */
export function openServerAutosave(
  workspaceSlug: string,
  { name, entry }: NamedMcpEntry,
  onSwitched: () => void,
): AutoSave<ServerFormValues> {
  let { enabled } = entry;
  const opened = toFormValues(name, entry);
  const isSame = (one: ServerFormValues, other: ServerFormValues) =>
    isSameMcpEntry(toSavedEntry(one), toSavedEntry(other));
  const text: AutoSave<ServerFormValues> = AutoSave.open({
    place: `mcp-server:${workspaceSlug}/${name}`,
    read: opened,
    typed: opened,
    name: () => name,
    pauseMs: DELAY_MS,
    secrets: "all",
    isSame,
    merge({ read, now, typed }, winner) {
      const entries = { read: toSavedEntry(read), now: toSavedEntry(now), typed: toSavedEntry(typed) };
      const merged = mergeMcpEntry(entries, winner);
      return merged && followEntry(typed, merged);
    },
    isComplete: hasTarget,
    async write(typed, expected) {
      let isWritten = false;
      await changeMcpServerAtOnce(workspaceSlug, name, (now) => {
        isWritten = !expected || (now !== undefined && isSame(toFormValues(name, now), expected));
        return isWritten ? toSavedEntry(typed) : now;
      });
      return isWritten;
    },
    async load() {
      const now = await readMcpServerAtOnce(workspaceSlug, name);
      return now && followEntry(text.value, now);
    },
    onStored(stored) {
      if (stored.enabled !== enabled) onSwitched();
      enabled = stored.enabled;
    },
    onFailure: (error) => showTitledFailure("[MCP 表单] 自动保存失败:", error, "自动保存失败", "", NOT_SAVED),
  });
  return text;
}
