// The files and folders that a session may use without copying them.
import type { FilePickResult, FileUpload } from "@velmora/shared/types/files.ts";
import { atom } from "jotai";
import type { Store } from "jotai/vanilla";
import { MAX_ATTACHMENT_BYTES } from "../../../rendering/parts/attachment-files.ts";
import { baseName, shownName } from "../../../rules/paths.ts";
import { setMember } from "../../../state/collections.ts";
import { workspaceFilesVersionAtom } from "../../../state/files.ts";
import { sessionFamily } from "../../../state/session-cells.ts";
import { draftSessionIdsAtom, workspacesAtom } from "../../../state/sessions.ts";
import { sessionFoldersAtomFamily } from "../../folders.ts";
import { tellIfSlow } from "./tell-if-slow.ts";

export type PathKind = "file" | "folder";

export interface AttachedPath {
  path: string;
  kind: PathKind;
  name: string;
}

/** All attached paths without duplicates, folders first. */
export const attachedPathsAtomFamily = sessionFamily((sessionId) =>
  atom((get): AttachedPath[] => {
    const { sessionFolders, sessionFiles } = get(sessionFoldersAtomFamily(sessionId));
    const workspaces = get(workspacesAtom);
    const attached = (kind: PathKind) => (path: string) => ({ path, kind, name: shownName(path, workspaces) });
    return [
      ...sessionFolders.map(attached("folder")),
      ...sessionFiles.filter((path) => !sessionFolders.includes(path)).map(attached("file")),
    ];
  }),
);

/** Rejects with the core's error. */
export async function attachPath(store: Store, sessionId: string, path: string, kind: PathKind): Promise<void> {
  if (kind === "folder") await pageBridge.attachDirectory({ sessionId, directoryPath: path });
  else await tellIfSlow(path, pageBridge.attachFile({ sessionId, filePath: path }));
  store.set(workspaceFilesVersionAtom, (version) => version + 1);
  // A session with attachments counts as used.
  store.set(draftSessionIdsAtom, (ids) => setMember(ids, sessionId, false));
}

/** Removes the attachment. The file or folder itself isn't changed. */
export async function detachPath(store: Store, sessionId: string, path: string, kind: PathKind): Promise<void> {
  if (kind === "folder") await pageBridge.detachDirectory({ sessionId, directoryPath: path });
  else await pageBridge.detachFile({ sessionId, filePath: path });
  store.set(workspaceFilesVersionAtom, (version) => version + 1);
}

/** Copies the chosen files into the session's folder. Files that are too large are attached instead. */
export async function uploadToSession(
  store: Store,
  sessionId: string,
  workspaceSlug: string,
  { files, largeFiles = [] }: FilePickResult,
): Promise<void> {
  const uploads: FileUpload[] = files.map(({ filename, data }) => ({ filename, data }));
  const saved =
    uploads.length > 0 ? await pageBridge.saveFilesToAgentSession({ workspaceSlug, sessionId, files: uploads }) : [];
  const paths = [...saved.map((file) => file.targetPath), ...largeFiles.map((file) => file.path)];
  for (const path of paths) await attachPath(store, sessionId, path, "file");
  if (saved.length < uploads.length) throw new Error("有文件没能保存");
}

/** Copies an attached file into the workspace. The original isn't changed, and stays attached. */
export async function copyToWorkspace(
  store: Store,
  sessionId: string,
  workspaceSlug: string,
  path: string,
): Promise<void> {
  const data = await pageBridge.readBinaryBase64(path, { sessionId }, MAX_ATTACHMENT_BYTES);
  if (data === null) throw new Error("文件无法读取，未保存到项目");
  const files = [{ filename: baseName(path), data }];
  const saved = await pageBridge.saveFilesToWorkspaceFiles({ workspaceSlug, files });
  if (saved.length === 0) throw new Error("文件未保存到项目");
  store.set(workspaceFilesVersionAtom, (version) => version + 1);
}
