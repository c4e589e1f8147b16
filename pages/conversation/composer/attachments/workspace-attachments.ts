// The files and folders that all sessions of a workspace may use without copying them.
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import type { Store } from "jotai/vanilla";
import { setMapKey } from "../../../state/collections.ts";
import { workspaceAttachedDirsAtom, workspaceAttachedFilesAtom } from "../../../state/composer.ts";
import { workspaceFilesVersionAtom } from "../../../state/files.ts";
import type { PathKind } from "./session-attachments.ts";
import { tellIfSlow } from "./tell-if-slow.ts";

type WorkspaceKey = Pick<AgentWorkspace, "id" | "slug">;

/** Rejects with the core's error. */
export async function attachToWorkspace(
  store: Store,
  workspace: WorkspaceKey,
  path: string,
  kind: PathKind,
): Promise<void> {
  const paths =
    kind === "folder"
      ? await pageBridge.attachWorkspaceDirectory({ workspaceSlug: workspace.slug, directoryPath: path })
      : await tellIfSlow(path, pageBridge.attachWorkspaceFile({ workspaceSlug: workspace.slug, filePath: path }));
  showPaths(store, workspace, kind, paths);
}

/** Removes the attachment. The file or folder itself isn't changed. */
export async function detachFromWorkspace(
  store: Store,
  workspace: WorkspaceKey,
  path: string,
  kind: PathKind,
): Promise<void> {
  const paths =
    kind === "folder"
      ? await pageBridge.detachWorkspaceDirectory({ workspaceSlug: workspace.slug, directoryPath: path })
      : await pageBridge.detachWorkspaceFile({ workspaceSlug: workspace.slug, filePath: path });
  showPaths(store, workspace, kind, paths);
}

function showPaths(store: Store, { id }: WorkspaceKey, kind: PathKind, paths: string[]): void {
  const cell = kind === "folder" ? workspaceAttachedDirsAtom : workspaceAttachedFilesAtom;
  store.set(cell, (all) => setMapKey(all, id, paths));
  store.set(workspaceFilesVersionAtom, (version) => version + 1);
}
