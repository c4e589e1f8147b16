// What the person can do if the folder of the session's workspace is missing: choose another folder, or create an empty
// one in its place.
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { workspacesAtom } from "../../state/sessions.ts";
import { sessionAtomFamily } from "../session.ts";

export async function relinkProjectRoot(store: Store, sessionId: string): Promise<void> {
  await mend(store, sessionId, async (workspaceId) => {
    const folder = await pageBridge.openFolderDialog();
    return folder && pageBridge.relinkAgentWorkspaceProjectRoot(workspaceId, folder.path);
  });
}

export async function restoreProjectRoot(store: Store, sessionId: string): Promise<void> {
  await mend(store, sessionId, (workspaceId) => pageBridge.restoreAgentWorkspaceProjectRoot(workspaceId));
}

/** `step` returns the repaired workspace, or null if the person has cancelled. */
async function mend(
  store: Store,
  sessionId: string,
  step: (workspaceId: string) => Promise<AgentWorkspace | null>,
): Promise<void> {
  const { workspaceId } = store.get(sessionAtomFamily(sessionId));
  if (!workspaceId) return;
  try {
    const mended = await step(workspaceId);
    if (!mended) return;
    // The core doesn't store whether the folder can be used, so it sends no event about this change.
    store.set(workspacesAtom, (all) => all.map((workspace) => (workspace.id === mended.id ? mended : workspace)));
    toast.success("项目文件夹已恢复可用", { description: "现在可以再试一次。" });
  } catch (error) {
    console.error("[AgentView] 恢复项目文件夹失败:", error);
    toast.error("项目文件夹仍不可用", { description: getIpcErrorMessage(error, "请稍后再试") });
  }
}
