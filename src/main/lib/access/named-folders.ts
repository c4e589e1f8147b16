// The folders outside the data root that workspaces and sessions use. They are watched as long as one of these contains
// them.
import { dirname } from "node:path";
import type { SessionIndex } from "../sessions/session-store.ts";
import { getWorkspaceAttachedDirectories, getWorkspaceAttachedFiles } from "../workspaces/attached-paths.ts";
import { listAgentWorkspaces } from "../workspaces/workspace-index.ts";

type Sessions = Pick<SessionIndex, "listAgentSessions">;

/** Those of all workspaces and sessions. */
export function listAttachedFolders(sessions: Sessions): string[] {
  return [
    ...listAgentWorkspaces().flatMap(({ slug }) => getWorkspaceAttachedDirectories(slug)),
    ...sessions.listAgentSessions().flatMap(({ attachedDirectories = [] }) => attachedDirectories),
  ];
}

/** Only finds exactly the same path. */
export function isNamedFolder(path: string, sessions: Sessions): boolean {
  const names = ({ folders = [], files = [] }: { folders?: string[]; files?: string[] }) =>
    folders.includes(path) || files.some((file) => dirname(file) === path);
  return (
    listAgentWorkspaces().some(
      ({ slug, projectRootPath }) =>
        projectRootPath === path ||
        names({ folders: getWorkspaceAttachedDirectories(slug), files: getWorkspaceAttachedFiles(slug) }),
    ) ||
    sessions
      .listAgentSessions()
      .some(({ attachedDirectories, attachedFiles }) => names({ folders: attachedDirectories, files: attachedFiles }))
  );
}
