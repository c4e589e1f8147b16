// The folders and files that a session may use, including those that are attached to it or to its workspace. Paths in
// the conversation are looked for there, and each run gets the list.
import { atom, useAtomValue, useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect } from "react";
import { parentDirectory, uniqueNonEmptyStrings } from "../rules/paths.ts";
import { steadyAtom } from "../state/cells.ts";
import { removeMapKey, sameList, setMapKey } from "../state/collections.ts";
import { workspaceAttachedDirsAtom, workspaceAttachedFilesAtom } from "../state/composer.ts";
import { sessionFamily } from "../state/session-cells.ts";
import { sessionPathAtom } from "../state/sessions.ts";
import { sessionAtomFamily } from "./session.ts";

/** The folder with the workspace's files, by the workspace's id. */
export const workspaceFilesPathsAtom = atom(new Map<string, string>());

export interface SessionFolders {
  /** The working folder of the session's agent, to which relative paths refer. */
  workingFolder: string | undefined;
  /** The folder with the workspace's files, then the folders attached to the workspace. */
  workspaceFolders: string[];
  workspaceFiles: string[];
  sessionFolders: string[];
  sessionFiles: string[];
}

export const sessionFoldersAtomFamily = sessionFamily((sessionId) =>
  steadyAtom(
    (get): SessionFolders => {
      const { record, workspace, workspaceId = "" } = get(sessionAtomFamily(sessionId));
      const filesPath = get(workspaceFilesPathsAtom).get(workspaceId);
      const ownFolder = record?.agentCwdMode === "project" ? filesPath : get(sessionPathAtom).get(sessionId);
      return {
        workingFolder: workspace?.projectRootPath ?? ownFolder,
        workspaceFolders: uniqueNonEmptyStrings([
          filesPath,
          ...(get(workspaceAttachedDirsAtom).get(workspaceId) ?? []),
        ]),
        workspaceFiles: get(workspaceAttachedFilesAtom).get(workspaceId) ?? [],
        sessionFolders: record?.attachedDirectories ?? [],
        sessionFiles: record?.attachedFiles ?? [],
      };
    },
    (a, b) =>
      a.workingFolder === b.workingFolder &&
      sameList(a.workspaceFolders, b.workspaceFolders) &&
      sameList(a.workspaceFiles, b.workspaceFiles) &&
      sameList(a.sessionFolders, b.sessionFolders) &&
      sameList(a.sessionFiles, b.sessionFiles),
  ),
);

/**
 * The folders that a run gets in addition to its workspace: those attached to the session, and those that contain
 * attached files.
 */
export function listExtraFolders({ sessionFolders, sessionFiles, workspaceFiles }: SessionFolders): string[] {
  return uniqueNonEmptyStrings([...sessionFolders, ...[...sessionFiles, ...workspaceFiles].map(parentDirectory)]);
}

/** The folders in which a message's relative paths are looked for, most likely first. */
export function listBasePaths(folders: SessionFolders): string[] {
  const { workingFolder, sessionFolders, workspaceFolders, sessionFiles, workspaceFiles } = folders;
  const files = [...sessionFiles, ...workspaceFiles].flatMap((file) => [file, parentDirectory(file)]);
  return uniqueNonEmptyStrings([workingFolder, ...sessionFolders, ...workspaceFolders, ...files]);
}

/**
 * Reads the folders of the session that is shown. If a folder can't be read, it stays unknown, and the conversation
 * still works.
 */
export function useSessionFolders(sessionId: string): void {
  const store = useStore();
  const { workspaceId, workspace } = useAtomValue(sessionAtomFamily(sessionId));
  const slug = workspace?.slug;
  const projectRoot = workspace?.projectRootPath;

  useEffect(() => {
    let isWanted = true;
    const setPath = (path: string | null) => {
      if (isWanted) {
        store.set(sessionPathAtom, (all) => (path ? setMapKey(all, sessionId, path) : removeMapKey(all, sessionId)));
      }
    };
    if (workspaceId && sessionId) {
      pageBridge.getAgentSessionPath(workspaceId, sessionId).then(setPath, (error) => {
        console.warn("[AgentView] 读取工作文件夹失败:", error);
        setPath(null);
      });
    } else {
      setPath(null);
    }
    return () => {
      isWanted = false;
    };
  }, [store, sessionId, workspaceId]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the path of the workspace's files depends on its folder
  useEffect(() => {
    if (workspaceId && slug) void loadWorkspacePaths(store, workspaceId, slug);
  }, [store, workspaceId, slug, projectRoot]);
}

async function loadWorkspacePaths(store: Store, workspaceId: string, slug: string): Promise<void> {
  const report = (error: unknown) => console.warn("[AgentView] 读取项目文件夹失败:", error);
  await Promise.all([
    pageBridge
      .getWorkspaceFilesPath(slug)
      .then((path) => store.set(workspaceFilesPathsAtom, (all) => setMapKey(all, workspaceId, path)), report),
    pageBridge
      .getWorkspaceDirectories(slug)
      .then((folders) => store.set(workspaceAttachedDirsAtom, (all) => setMapKey(all, workspaceId, folders)), report),
    pageBridge
      .getWorkspaceAttachedFiles(slug)
      .then((files) => store.set(workspaceAttachedFilesAtom, (all) => setMapKey(all, workspaceId, files)), report),
  ]);
}
