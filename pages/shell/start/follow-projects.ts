import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { atom } from "jotai";
import type { Store } from "jotai/vanilla";
import { follow } from "../../state/follow.ts";
import { currentWorkspaceIdAtom, projectsReadAtom, workspacesAtom } from "../../state/sessions.ts";
import { switchWorkspaceAtom } from "../sidebar/project-actions.ts";

export function followProjects(store: Store): () => void {
  return follow<AgentWorkspace[], [AgentWorkspace[]]>(store, {
    read: pageBridge.listAgentWorkspaces,
    listen(take, readAgain) {
      const ends = [
        pageBridge.onAgentWorkspacesChanged(take),
        // Whether a project's folder can be used isn't stored, so the core tells nothing of it.
        pageBridge.onWorkspaceFilesChanged(readAgain),
      ];
      return () => ends.forEach((end) => void end());
    },
    onRead: () => store.set(projectsReadAtom, true),
    show: ({ set }, projects) => set(takeProjectsAtom, projects),
    take({ get, set }, projects) {
      const known = new Map(get(workspacesAtom).map((project) => [project.projectRootPath, project.projectRootStatus]));
      set(
        takeProjectsAtom,
        projects.map((project) => ({ ...project, projectRootStatus: known.get(project.projectRootPath) })),
      );
    },
  });
}

const takeProjectsAtom = atom(null, (get, set, projects: AgentWorkspace[]) => {
  set(workspacesAtom, projects);
  const currentId = get(currentWorkspaceIdAtom);
  const next = projects.find(({ slug }) => slug === "default") ?? projects[0];
  if (currentId && next && !projects.some(({ id }) => id === currentId)) set(switchWorkspaceAtom, next.id);
});
