// Where a session's agent works, and where the session keeps files of its own.
import { statSync } from "node:fs";
import { isAbsolute } from "node:path";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { getAgentSessionWorkspacePath } from "../storage/config-paths.ts";
import { requireFolderName } from "../storage/folder-name.ts";
import type { SessionFolders } from "./session-store.ts";

/** `getWorkspaceFilesPath` returns the folder with the files of a workspace. */
export function createSessionFolders(getWorkspaceFilesPath: (slug: string) => string): SessionFolders {
  return {
    getAgentCwdMode: (meta) => meta?.agentCwdMode ?? "session",
    getActiveWorktreePath,
    resolveAgentWorkbenchDir,
    resolveAgentCwd(workspace, sessionId, agentCwdMode, activeWorktree) {
      if (!workspace) return undefined;
      const worktree = getActiveWorktreePath({ activeWorktree });
      if (worktree) return worktree;
      return agentCwdMode === "project"
        ? getWorkspaceFilesPath(workspace.slug)
        : resolveAgentWorkbenchDir(workspace, sessionId);
    },
  };
}

const getActiveWorktreePath: SessionFolders["getActiveWorktreePath"] = (meta) => {
  const path = meta?.activeWorktree?.path;
  const isFolder = path && isAbsolute(path) && statSync(path, { throwIfNoEntry: false })?.isDirectory();
  return isFolder ? path : undefined;
};

function resolveAgentWorkbenchDir(workspace: AgentWorkspace | undefined, sessionId: string): string | undefined {
  if (!workspace) return undefined;
  return getAgentSessionWorkspacePath(requireFolderName(workspace.slug), requireFolderName(sessionId));
}
