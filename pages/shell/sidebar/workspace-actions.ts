// Choosing, making, renaming, ordering and deleting workspaces.
import { atom } from "jotai";
import { toast } from "sonner";
import { createSessionAtom } from "../../conversation/create-session.ts";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { baseName, parentDirectory } from "../../rules/paths.ts";
import { together } from "../../state/follow-sessions.ts";
import { defaultAgentChannelIdAtom, defaultAgentModelIdAtom } from "../../state/models.ts";
import { mainViewAtom } from "../../state/navigation.ts";
import { currentWorkspaceIdAtom, workspacesAtom } from "../../state/sessions.ts";
import { openTabAtom, selectWorkspaceAtom } from "../../state/tab-navigation.ts";

/** Makes the workspace the current one, and shows its sessions. */
export const switchWorkspaceAtom = atom(null, (get, set, id: string) => {
  if (get(currentWorkspaceIdAtom) === id) return;
  set(selectWorkspaceAtom, id);
  set(mainViewAtom, "conversations");
});

const isCreatingWorkspaceAtom = atom(false);

/** Makes a workspace with its first session, and opens that. False when nothing was made. */
export const createWorkspaceAtom = atom(
  null,
  async (get, set, rawName: string, projectRootPath?: string): Promise<boolean> => {
    const name = rawName.trim();
    if (!name || get(isCreatingWorkspaceAtom)) return false;
    set(isCreatingWorkspaceAtom, true);
    try {
      const { workspace, session } = await pageBridge.createAgentProject(
        projectRootPath ? { name, projectRootPath } : { name },
        get(defaultAgentChannelIdAtom) ?? undefined,
        get(defaultAgentModelIdAtom) ?? undefined,
      );
      set(selectWorkspaceAtom, workspace.id);
      set(openTabAtom, { type: "agent", sessionId: session.id, title: session.title });
      return true;
    } catch (error) {
      toast.error(getIpcErrorMessage(error, "创建失败"));
      return false;
    } finally {
      set(isCreatingWorkspaceAtom, false);
    }
  },
);

/** As above, from a folder that the person chooses. One that is a workspace already gets a new session. */
export const createWorkspaceFromFolderAtom = atom(null, async (get, set): Promise<boolean> => {
  try {
    const folder = await pageBridge.openFolderDialog();
    if (!folder) return false;
    const { name, path } = folder;
    const workspaces = get(workspacesAtom);
    const known = workspaces.find(({ projectRootPath }) => projectRootPath === path);
    if (known) return (await set(createSessionAtom, { draft: true, workspaceId: known.id })) !== undefined;
    // Folders of one name are told apart by the one around them.
    const isTaken = workspaces.some((workspace) => workspace.name === name);
    return await set(createWorkspaceAtom, isTaken ? `${name}（${baseName(parentDirectory(path))}）` : name, path);
  } catch (error) {
    toast.error(getIpcErrorMessage(error, "选择项目文件夹失败"));
    return false;
  }
});

/** An empty name changes nothing. */
export const renameWorkspaceAtom = atom(null, async (_get, _set, id: string, rawName: string) => {
  const name = rawName.trim();
  if (!name) return;
  try {
    await pageBridge.updateAgentWorkspace(id, { name });
  } catch (error) {
    toast.error(getIpcErrorMessage(error, "重命名失败"));
  }
});

/** The core deletes the workspace's sessions with it. */
export const deleteWorkspaceAtom = atom(null, async (get, set, id: string) => {
  try {
    await together({ get, set }, () => pageBridge.deleteAgentWorkspace(id));
  } catch (error) {
    console.error("[WorkspaceSelector] 删除项目失败:", error);
    toast.error(getIpcErrorMessage(error, "项目没有删除"));
  }
});

/** Shown at once, since the person has just put the workspace there. */
export const reorderWorkspacesAtom = atom(null, (get, set, orderedIds: string[]) => {
  const byId = new Map(get(workspacesAtom).map((workspace) => [workspace.id, workspace]));
  set(
    workspacesAtom,
    orderedIds.flatMap((id) => byId.get(id) ?? []),
  );
  pageBridge.reorderAgentWorkspaces(orderedIds).catch((error) => console.error("[项目] 保存顺序失败:", error));
});
