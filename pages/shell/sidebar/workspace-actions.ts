// Selects, creates, renames, sorts and deletes workspaces.
import { atom } from "jotai";
import { toast } from "sonner";
import { createSessionAtom } from "../../conversation/create-session.ts";
import { workspaceFilesPathsAtom } from "../../conversation/folders.ts";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { baseName, parentDirectory } from "../../rules/paths.ts";
import { setMember } from "../../state/collections.ts";
import { together } from "../../state/follow-sessions.ts";
import { defaultModelAtom } from "../../state/models.ts";
import { mainViewAtom } from "../../state/navigation.ts";
import {
  agentSessionsAtom,
  currentWorkspaceIdAtom,
  draftSessionIdsAtom,
  workspacesAtom,
} from "../../state/sessions.ts";
import { openTabAtom, selectWorkspaceAtom } from "../../state/tab-navigation.ts";
import { saveBesideDeletedAtom } from "./session-actions.ts";

/** Switches to the workspace and shows its sessions. */
export const switchWorkspaceAtom = atom(null, (get, set, id: string) => {
  if (get(currentWorkspaceIdAtom) === id) return;
  set(selectWorkspaceAtom, id);
  set(mainViewAtom, "conversations");
});

const isCreatingWorkspaceAtom = atom(false);

/** Creates a workspace with a first session, and opens that. Returns false if nothing was created. */
export const createWorkspaceAtom = atom(
  null,
  async (get, set, rawName: string, projectRootPath?: string): Promise<boolean> => {
    const name = rawName.trim();
    if (!name || get(isCreatingWorkspaceAtom)) return false;
    set(isCreatingWorkspaceAtom, true);
    const { channelId, modelId } = get(defaultModelAtom);
    try {
      const input = projectRootPath ? { name, projectRootPath } : { name };
      const { workspace, session } = await together({ get, set }, async () => {
        const made = await pageBridge.createAgentProject(input, channelId, modelId);
        // Like every new session, it isn't listed until it is used.
        set(draftSessionIdsAtom, (drafts) => setMember(drafts, made.session.id, true));
        return made;
      });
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

/**
 * Creates a workspace from a folder that the person selects. If the folder already belongs to a workspace, creates a
 * session there.
 */
export const createWorkspaceFromFolderAtom = atom(null, async (get, set): Promise<boolean> => {
  try {
    const folder = await pageBridge.openFolderDialog();
    if (!folder) return false;
    const { name, path } = folder;
    const workspaces = get(workspacesAtom);
    const known = workspaces.find(({ projectRootPath }) => projectRootPath === path);
    if (known) return (await set(createSessionAtom, { draft: true, workspaceId: known.id })) !== undefined;
    // If the name already exists, the parent folder is added to it.
    const isTaken = workspaces.some((workspace) => workspace.name === name);
    return await set(createWorkspaceAtom, isTaken ? `${name}（${baseName(parentDirectory(path))}）` : name, path);
  } catch (error) {
    toast.error(getIpcErrorMessage(error, "选择项目文件夹失败"));
    return false;
  }
});

/** An empty name is ignored. */
export const renameWorkspaceAtom = atom(null, async (_get, _set, id: string, rawName: string) => {
  const name = rawName.trim();
  if (!name) return;
  try {
    await pageBridge.updateAgentWorkspace(id, { name });
  } catch (error) {
    toast.error(getIpcErrorMessage(error, "重命名失败"));
  }
});

/** The core also deletes the sessions of the workspace. A folder of the person's own stays, with what is typed there. */
export const deleteWorkspaceAtom = atom(null, async (get, set, id: string) => {
  try {
    const workspace = get(workspacesAtom).find((candidate) => candidate.id === id);
    const hasOwnFolder = !workspace?.projectRootPath && !workspace?.externalPath;
    const sessions = get(agentSessionsAtom).filter(({ workspaceId }) => workspaceId === id);
    await set(
      saveBesideDeletedAtom,
      sessions.map((session) => session.id),
      hasOwnFolder ? get(workspaceFilesPathsAtom).get(id) : undefined,
    );
    await together({ get, set }, () => pageBridge.deleteAgentWorkspace(id));
  } catch (error) {
    console.error("[WorkspaceSelector] 删除项目失败:", error);
    toast.error(getIpcErrorMessage(error, "项目没有删除"));
  }
});

/** Updates the list immediately, without waiting for the core. */
export const reorderWorkspacesAtom = atom(null, (get, set, orderedIds: string[]) => {
  const stored = get(workspacesAtom);
  const byId = new Map(stored.map((workspace) => [workspace.id, workspace]));
  const chosen = orderedIds.flatMap((id) => byId.get(id) ?? []);
  set(workspacesAtom, chosen);
  pageBridge.reorderAgentWorkspaces(orderedIds).catch((error) => {
    // Unless the core has sent a newer list since.
    set(workspacesAtom, (now) => (now === chosen ? stored : now));
    console.error("[项目] 保存顺序失败:", error);
    toast.error("项目顺序没能保存", { description: getIpcErrorMessage(error, "请稍后再试") });
  });
});
