// Restores the list of workspaces if it is damaged and has no backup. It uses the records that are still intact, the
// workspaces' folders, and the sessions in them, which contain their workspace and working folder.
import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { getAgentDataDir, getAgentSessionsIndexPath } from "../storage/config-paths.ts";
import { readMemoryHeader } from "../storage/memory-header.ts";
import { isPathWithinRoot } from "../storage/real-path.ts";
import { readJsonFileSafe } from "../storage/safe-file.ts";
import {
  DEFAULT_WORKSPACE_NAME,
  DEFAULT_WORKSPACE_SLUG,
  getAgentWorkspacesRoot,
  workspacePath,
} from "./workspace-paths.ts";

type Session = Pick<AgentSessionMeta, "id" | "workspaceId" | "createdAt" | "piSessionFile">;

/** `known` are the intact records. If a folder is missing, its workspace was deleted. */
export function findLostWorkspaces(known: readonly AgentWorkspace[]): AgentWorkspace[] {
  if (!existsSync(getAgentWorkspacesRoot())) return [];
  const folders = readdirSync(getAgentWorkspacesRoot(), { withFileTypes: true });
  const slugs = folders.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  const sessions = readSessions();
  const others = slugs.filter((slug) => !known.some((workspace) => workspace.slug === slug));
  return [
    ...known.filter(({ slug }) => slugs.includes(slug)),
    ...others.map((slug) => describe(slug, sessions)).sort((one, other) => other.updatedAt - one.updatedAt),
  ];
}

function describe(slug: string, sessions: readonly Session[]): AgentWorkspace {
  const own = sessions.filter(({ id, workspaceId }) => workspaceId && existsSync(workspacePath(slug, id)));
  const { birthtimeMs, mtimeMs } = statSync(workspacePath(slug));
  const isDefault = slug === DEFAULT_WORKSPACE_SLUG;
  const projectRootPath = isDefault ? undefined : findProjectRoot(own);
  return {
    id: own[0]?.workspaceId ?? randomUUID(),
    name: isDefault ? DEFAULT_WORKSPACE_NAME : basename(projectRootPath ?? slug),
    slug,
    createdAt: Math.round(birthtimeMs),
    updatedAt: Math.round(mtimeMs),
    ...(projectRootPath && { projectRootPath }),
  };
}

/** Newest first, since a workspace's folder may have changed. */
function readSessions(): Session[] {
  const index = readJsonFileSafe<{ sessions?: unknown }>(getAgentSessionsIndexPath());
  const sessions = Array.isArray(index?.sessions) ? index.sessions : [];
  return sessions
    .filter((session): session is Session => isRecord(session) && typeof session.id === "string" && session.id !== "")
    .sort((one, other) => other.createdAt - one.createdAt);
}

/**
 * Finds the workspace's folder from the working folders of its sessions. Worktrees and the program's own folders don't
 * count.
 */
function findProjectRoot(sessions: readonly Session[]): string | undefined {
  for (const { piSessionFile } of sessions) {
    const cwd = piSessionFile && readWorkingFolder(piSessionFile);
    if (!cwd || isPathWithinRoot(cwd, getAgentDataDir())) continue;
    if (!statSync(join(cwd, ".git"), { throwIfNoEntry: false })?.isFile()) return cwd;
  }
  return undefined;
}

function readWorkingFolder(memoryFile: string): string | undefined {
  const { cwd } = readMemoryHeader(memoryFile);
  return typeof cwd === "string" ? cwd : undefined;
}
