import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { setActiveWorktree } from "../lib/access/active-worktree.ts";
import { resolveAttachableFile } from "../lib/files/attachable-file.ts";
import { createWorkspaceWithSession } from "../lib/orchestrator/create-workspace.ts";
import { deleteWorkspaceWithSessions } from "../lib/orchestrator/delete-workspace.ts";
import { toSessionView } from "../lib/sessions/session-view.ts";
import { awaitDisks } from "../lib/storage/away-disks.ts";
import { requireFolderName } from "../lib/storage/folder-name.ts";
import * as lifecycle from "../lib/workspace-setup/workspace-lifecycle.ts";
import * as attachedPaths from "../lib/workspaces/attached-paths.ts";
import * as autoMemory from "../lib/workspaces/auto-memory.ts";
import { readWorkspaceClaudeMd, writeWorkspaceClaudeMd } from "../lib/workspaces/instruction-file.ts";
import {
  listAgentWorkspacesWithProjectRootStatus,
  withProjectRootStatus,
} from "../lib/workspaces/project-root-status.ts";
import { getAgentWorkspace, getWorkspaceFilesPath } from "../lib/workspaces/workspace-index.ts";
import { workspacePath } from "../lib/workspaces/workspace-paths.ts";
import type { IpcContext, SomeHandlers } from "./handlers.ts";

export function agentWorkspaceHandlers({ services }: IpcContext) {
  const { agents, guard, watcher } = services;
  const { sessions } = agents;

  function watched(workspace: AgentWorkspace): AgentWorkspace {
    if (workspace.projectRootPath) watcher.watchFolder(workspace.projectRootPath);
    return workspace;
  }
  return {
    "agent:list-workspaces": async () => (await listAgentWorkspacesWithProjectRootStatus()).map(watched),
    "agent:ensure-project-workspace"() {
      throw new Error("个人版请直接打开本地项目文件夹");
    },
    "agent:create-workspace": async (_from, input) => watched(await lifecycle.createAgentWorkspace(input)),
    async "agent:create-project"(_from, input, channelId, modelId) {
      const { workspace, session } = await createWorkspaceWithSession(input, { channelId, modelId }, services);
      return { workspace, session: toSessionView(session) };
    },
    "agent:update-workspace": async (_from, id, updates) =>
      withProjectRootStatus(await lifecycle.updateAgentWorkspace(id, updates)),
    async "agent:relink-workspace-project-root"(_from, id, projectRootPath) {
      const before = getAgentWorkspace(id)?.projectRootPath;
      const workspace = watched(await lifecycle.relinkAgentWorkspaceProjectRoot(id, projectRootPath));
      if (before && before !== workspace.projectRootPath) watcher.releaseFolder(before);
      return workspace;
    },
    "agent:restore-workspace-project-root": async (_from, id) =>
      watched(await lifecycle.restoreAgentWorkspaceProjectRoot(id)),
    "agent:delete-workspace": (_from, id) => deleteWorkspaceWithSessions(id, services),
    "agent:reorder-workspaces": (_from, orderedIds) => lifecycle.reorderAgentWorkspaces(orderedIds),

    "agent:get-workspace-memory-summary": (_from, slug) => autoMemory.getWorkspaceMemorySummary(slug),
    "agent:read-workspace-claude-md": (_from, slug, isSecond) => readWorkspaceClaudeMd(slug, isSecond === true),
    "agent:write-workspace-claude-md": (_from, slug, content, expected, isSecond) =>
      writeWorkspaceClaudeMd(slug, content, expected, isSecond === true),
    "agent:list-workspace-auto-memory-files": (_from, slug) => autoMemory.listWorkspaceAutoMemoryFiles(slug),
    "agent:read-workspace-auto-memory-file": (_from, slug, path) => autoMemory.readWorkspaceAutoMemoryFile(slug, path),
    "agent:write-workspace-auto-memory-file": (_from, slug, path, content, expected) =>
      autoMemory.writeWorkspaceAutoMemoryFile(slug, path, content, expected),

    "agent:attach-workspace-directory"(_from, { workspaceSlug, directoryPath }) {
      const paths = attachedPaths.attachWorkspaceDirectory(workspaceSlug, directoryPath);
      watcher.watchFolder(directoryPath);
      return paths;
    },
    "agent:detach-workspace-directory"(_from, { workspaceSlug, directoryPath }) {
      const paths = attachedPaths.detachWorkspaceDirectory(workspaceSlug, directoryPath);
      watcher.releaseFolder(directoryPath);
      return paths;
    },
    async "agent:attach-workspace-file"(_from, { workspaceSlug, filePath }) {
      await awaitDisks([filePath]);
      return attachedPaths.attachWorkspaceFile(workspaceSlug, resolveAttachableFile(filePath));
    },
    "agent:detach-workspace-file": (_from, { workspaceSlug, filePath }) =>
      attachedPaths.detachWorkspaceFile(workspaceSlug, filePath),
    "agent:get-workspace-directories": (_from, slug) => attachedPaths.getWorkspaceAttachedDirectories(slug),
    "agent:get-workspace-attached-files": (_from, slug) => attachedPaths.getWorkspaceAttachedFiles(slug),
    "agent:get-workspace-files-path": (_from, slug) => getWorkspaceFilesPath(slug),

    "agent:get-worktree-repos": (_from, slug) => attachedPaths.getWorktreeRepos(slug),
    "agent:add-worktree-repo": (_from, slug, repo) => attachedPaths.addWorktreeRepo(slug, repo),
    "agent:remove-worktree-repo": (_from, slug, repoPath) => attachedPaths.removeWorktreeRepo(slug, repoPath),
    "agent:set-active-worktree": async (_from, input) =>
      toSessionView(await setActiveWorktree(input, { sessions, guard })),
    "agent:get-session-path"(_from, workspaceId, sessionId, mayBeMissing) {
      const workspace = getAgentWorkspace(workspaceId);
      if (mayBeMissing && workspace && !workspace.externalPath)
        return workspacePath(workspace.slug, requireFolderName(sessionId));
      return workspace?.externalPath ?? sessions.resolveAgentWorkbenchDir(workspace, sessionId) ?? null;
    },
  } satisfies SomeHandlers;
}
