// The files and folders that stay where they are on the disk, and that every session of a workspace may use.
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import type { Store } from "jotai/vanilla";
import { setMapKey } from "../../../state/collections.ts";
import { workspaceAttachedDirsAtom, workspaceAttachedFilesAtom } from "../../../state/composer.ts";
import { workspaceFilesVersionAtom } from "../../../state/files.ts";
import type { PathKind } from "./session-attachments.ts";

type Project = Pick<AgentWorkspace, "id" | "slug">;

/** Rejects with the core's refusal. */
export async function attachToWorkspace(store: Store, workspace: Project, path: string, kind: PathKind): Promise<void> {
  const paths =
    kind === "folder"
      ? await pageBridge.attachWorkspaceDirectory({ workspaceSlug: workspace.slug, directoryPath: path })
      : await pageBridge.attachWorkspaceFile({ workspaceSlug: workspace.slug, filePath: path });
  showPaths(store, workspace, kind, paths);
}

/** The file or folder itself stays as it is. */
export async function detachFromWorkspace(
  store: Store,
  workspace: Project,
  path: string,
  kind: PathKind,
): Promise<void> {
  const paths =
    kind === "folder"
      ? await pageBridge.detachWorkspaceDirectory({ workspaceSlug: workspace.slug, directoryPath: path })
      : await pageBridge.detachWorkspaceFile({ workspaceSlug: workspace.slug, filePath: path });
  showPaths(store, workspace, kind, paths);
}

function showPaths(store: Store, { id }: Project, kind: PathKind, paths: string[]): void {
  const cell = kind === "folder" ? workspaceAttachedDirsAtom : workspaceAttachedFilesAtom;
  store.set(cell, (all) => setMapKey(all, id, paths));
  store.set(workspaceFilesVersionAtom, (version) => version + 1);
}
