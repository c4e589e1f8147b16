// The files and folders that stay where they are on the disk, and that every work of a project may use.
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import type { Store } from "jotai/vanilla";
import { setMapKey } from "../../../state/collections.ts";
import { workspaceAttachedDirsAtom, workspaceAttachedFilesAtom } from "../../../state/composer.ts";
import { workspaceFilesVersionAtom } from "../../../state/files.ts";
import type { PathKind } from "./session-attachments.ts";

type Project = Pick<AgentWorkspace, "id" | "slug">;

/** Rejects with the core's refusal. */
export async function attachToProject(store: Store, project: Project, path: string, kind: PathKind): Promise<void> {
  const paths =
    kind === "folder"
      ? await pageBridge.attachWorkspaceDirectory({ workspaceSlug: project.slug, directoryPath: path })
      : await pageBridge.attachWorkspaceFile({ workspaceSlug: project.slug, filePath: path });
  showPaths(store, project, kind, paths);
}

/** The file or folder itself stays as it is. */
export async function detachFromProject(store: Store, project: Project, path: string, kind: PathKind): Promise<void> {
  const paths =
    kind === "folder"
      ? await pageBridge.detachWorkspaceDirectory({ workspaceSlug: project.slug, directoryPath: path })
      : await pageBridge.detachWorkspaceFile({ workspaceSlug: project.slug, filePath: path });
  showPaths(store, project, kind, paths);
}

function showPaths(store: Store, { id }: Project, kind: PathKind, paths: string[]): void {
  const cell = kind === "folder" ? workspaceAttachedDirsAtom : workspaceAttachedFilesAtom;
  store.set(cell, (all) => setMapKey(all, id, paths));
  store.set(workspaceFilesVersionAtom, (version) => version + 1);
}
