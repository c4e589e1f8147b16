import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { atom } from "jotai";
import type { Store } from "jotai/vanilla";
import { follow } from "../../state/follow.ts";
import { currentWorkspaceIdAtom, workspacesAtom, workspacesReadAtom } from "../../state/sessions.ts";
import { switchWorkspaceAtom } from "../sidebar/workspace-actions.ts";

export function followWorkspaces(store: Store): () => void {
  return follow<AgentWorkspace[], [AgentWorkspace[]]>(store, {
    read: pageBridge.listAgentWorkspaces,
    listen(take, readAgain) {
      const ends = [
        pageBridge.onAgentWorkspacesChanged(take),
        // Whether a workspace's folder is available isn't stored, so the core doesn't send an event for it.
        pageBridge.onWorkspaceFilesChanged(readAgain),
      ];
      return () => ends.forEach((end) => void end());
    },
    onRead: () => store.set(workspacesReadAtom, true),
    show: ({ set }, workspaces) => set(takeWorkspacesAtom, workspaces),
    take({ get, set }, workspaces) {
      const known = new Map(
        get(workspacesAtom).map((workspace) => [workspace.projectRootPath, workspace.projectRootStatus]),
      );
      set(
        takeWorkspacesAtom,
        workspaces.map((workspace) => ({ ...workspace, projectRootStatus: known.get(workspace.projectRootPath) })),
      );
    },
  });
}

const takeWorkspacesAtom = atom(null, (get, set, workspaces: AgentWorkspace[]) => {
  set(workspacesAtom, workspaces);
  const currentId = get(currentWorkspaceIdAtom);
  const next = workspaces.find(({ slug }) => slug === "default") ?? workspaces[0];
  if (currentId && next && !workspaces.some(({ id }) => id === currentId)) set(switchWorkspaceAtom, next.id);
});
