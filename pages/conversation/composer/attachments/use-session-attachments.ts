// A work's files and its project's, and the ways to add to them: one model for the composer's attachments and the rail.
import type { FilePickResult } from "@velmora/shared/types/files.ts";
import { useAtomValue, useStore } from "jotai";
import { toast } from "sonner";
import { formatFileList } from "../../../rendering/parts/attachment-files.ts";
import { type FileDragEntry, readFileDragData } from "../../../rules/file-drag.ts";
import { uniqueNonEmptyStrings } from "../../../rules/paths.ts";
import { workspaceAttachedDirsAtom } from "../../../state/composer.ts";
import { workspaceFilesVersionAtom } from "../../../state/files.ts";
import { placeInProject } from "../../../state/placed-files.ts";
import { sessionPathAtom } from "../../../state/sessions.ts";
import { workFoldersAtomFamily, workspaceFilesPathsAtom } from "../../folders.ts";
import { workAtomFamily } from "../../work.ts";
import { attachToProject, detachFromProject } from "./project-attachments.ts";
import { saveDropToProject } from "./project-drop.ts";
import { attachPath, copyToProject, detachPath, type PathKind, uploadToWork } from "./session-attachments.ts";

type Scope = FileDragEntry["scope"];

/**
 * Without a work it is about the current project. `useWorkFolders` does the loading. Every action rejects when it
 * fails.
 */
export function useSessionAttachments(sessionId = "") {
  const store = useStore();
  const { workspace: project } = useAtomValue(workAtomFamily(sessionId));
  const {
    projectFiles,
    sessionFolders: workDirs,
    sessionFiles: workFiles,
  } = useAtomValue(workFoldersAtomFamily(sessionId));
  const filesPath = useAtomValue(workspaceFilesPathsAtom).get(project?.id ?? "");
  const projectDirs = useAtomValue(workspaceAttachedDirsAtom).get(project?.id ?? "") ?? [];
  const sessionPath = useAtomValue(sessionPathAtom).get(sessionId);
  const root = project?.externalPath ?? project?.projectRootPath ?? filesPath;
  const markChanged = () => store.set(workspaceFilesVersionAtom, (version) => version + 1);

  async function attach(path: string, kind: PathKind, scope: Scope): Promise<void> {
    if (scope === "session") await attachPath(store, sessionId, path, kind);
    else if (project) await attachToProject(store, project, path, kind);
  }

  /** The file or folder itself stays as it is. */
  async function detach(path: string, kind: PathKind, scope: Scope): Promise<void> {
    if (scope === "session") await detachPath(store, sessionId, path, kind);
    else if (project) await detachFromProject(store, project, path, kind);
  }

  async function upload(picked: FilePickResult, scope: Scope): Promise<void> {
    const { files, largeFiles = [], skippedFiles = [] } = picked;
    if (skippedFiles.length > 0) {
      toast.warning(`以下文件无法读取，已跳过：${formatFileList(skippedFiles.map((file) => file.filename))}`);
    }
    if (!project) {
      if (files.length + largeFiles.length > 0) throw new Error("请先为这项工作选择一个项目");
      return;
    }
    if (scope === "session") return uploadToWork(store, sessionId, project.slug, picked);
    const uploads = files.map(({ filename, data }) => ({ filename, data }));
    const saved = uploads.length > 0 ? await placeInProject({ workspaceSlug: project.slug, files: uploads }) : [];
    markChanged();
    for (const { path } of largeFiles) await attach(path, "file", scope);
    if (saved.length < uploads.length) throw new Error("有文件没能保存");
  }

  async function drop(data: DataTransfer, scope: Scope): Promise<void> {
    if (scope === "project") return project && saveDropToProject(store, project.slug, data);
    const paths =
      readFileDragData(data)?.map(({ path }) => path) ??
      Array.from(data.files, (file) => pageBridge.getPathForFile(file));
    const { directories, files } = await pageBridge.checkPathsType(uniqueNonEmptyStrings(await Promise.all(paths)));
    for (const path of directories) await attach(path, "folder", scope);
    for (const path of files) await attach(path, "file", scope);
  }

  async function saveToProject(path: string): Promise<void> {
    if (!project) return;
    await copyToProject(store, sessionId, project.slug, path);
    toast.success("已保存到项目，原附件保留");
  }

  const basePaths = uniqueNonEmptyStrings([
    root,
    sessionPath,
    ...projectDirs,
    ...workDirs,
    ...projectFiles,
    ...workFiles,
  ]);
  return {
    project,
    root,
    sessionPath,
    projectDirs,
    projectFiles,
    workDirs,
    workFiles,
    basePaths,
    attach,
    detach,
    upload,
    drop,
    saveToProject,
  };
}

export type SessionAttachments = ReturnType<typeof useSessionAttachments>;
