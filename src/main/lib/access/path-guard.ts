// Decides whether the session or workspace may use a path from a page. The allowed folders are read for each question,
// so that attaching or detaching a folder has an effect at once.
import { lstatSync, statSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import type { FileAccess } from "@velmora/shared/types/files.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { isNetworkPath } from "@velmora/shared/utils/path-compare.ts";
import { getMainRepoRoot, normalizeGitRoot } from "../files/git-roots.ts";
import { copiesFolder } from "../media/picture-files.ts";
import type { SessionStore } from "../sessions/session-store.ts";
import { getAgentWorkspacesDir, getAppTempDir } from "../storage/config-paths.ts";
import { findDataRoot } from "../storage/data-root.mjs";
import { isPathWithinRoot, isUnder, realPath } from "../storage/real-path.ts";
import {
  getWorkspaceAttachedDirectories,
  getWorkspaceAttachedFiles,
  getWorktreeRepos,
} from "../workspaces/attached-paths.ts";
import { getAgentWorkspace, listAgentWorkspaces, resolveWorkspaceFilesPath } from "../workspaces/workspace-index.ts";

export interface PathGuard {
  /** Links are resolved first. False if the path doesn't exist. */
  isAllowed(path: string, access?: FileAccess): boolean;
  /**
   * For deleting, renaming and moving: here a link counts as itself, not as its target. Refuses whole workspaces, the
   * folders above them, and files that the program keeps only for display.
   */
  judgeChange(path: string, access?: FileAccess): "allowed" | "outside" | "whole-project";
  /** Also allows the other worktrees of a repository that the session may use. */
  isAllowedWithWorktrees(path: string, access?: FileAccess): Promise<boolean>;
  /** The allowed folders among those in which the page looks for a relative path. */
  allowedBases(access?: FileAccess): string[];
  /** The working folder of the session's agent. */
  sessionFolder(access?: FileAccess): string | undefined;
  /** The one of the session's folders in which this file lies. */
  projectOf(path: string, access?: FileAccess): string | undefined;
  /** All folders and files that may be used now. */
  roots(access?: FileAccess): string[];
}

/** People open it from any session, to fill in the key of a provider of models. */
const modelsFile = () => join(findDataRoot().root, "local-service", "models.json");

type Sessions = Pick<SessionStore, "getAgentSessionMeta" | "resolveAgentCwd">;

export const previewsFolder = (): string => join(getAppTempDir(), "previews");

/** Folders that pages can only read: texts for previews, and pictures that agents have looked at. */
const shownFolders = () => [previewsFolder(), copiesFolder()];

export function createPathGuard(sessions: Sessions): PathGuard {
  const sessionOf = ({ sessionId }: FileAccess) => (sessionId ? sessions.getAgentSessionMeta(sessionId) : undefined);

  function slugsOf(access: FileAccess): string[] {
    const { workspaceId } = sessionOf(access) ?? {};
    const slugs = [workspaceId && getAgentWorkspace(workspaceId)?.slug, access.workspaceSlug];
    return [...new Set(slugs.filter((slug) => typeof slug === "string" && slug !== ""))] as string[];
  }

  const roots = (access: FileAccess = {}) => [getAgentWorkspacesDir(), ...shownFolders(), ...ownRoots(access)];

  function ownRoots(access: FileAccess): string[] {
    const { attachedDirectories = [], attachedFiles = [], activeWorktree } = sessionOf(access) ?? {};
    return [
      ...attachedDirectories,
      ...attachedFiles,
      ...(activeWorktree ? [activeWorktree.path] : []),
      ...slugsOf(access).flatMap((slug) => [
        resolveWorkspaceFilesPath(slug),
        ...getWorkspaceAttachedDirectories(slug),
        ...getWorkspaceAttachedFiles(slug),
      ]),
    ];
  }

  function sessionFolder(access: FileAccess = {}): string | undefined {
    const session = sessionOf(access);
    const workspace = session?.workspaceId ? getAgentWorkspace(session.workspaceId) : undefined;
    if (!session || !workspace) return undefined;
    return sessions.resolveAgentCwd(workspace, session.id, session.agentCwdMode, session.activeWorktree);
  }

  function projectOf(path: string, access: FileAccess = {}): string | undefined {
    const folder = realPath(dirname(realPath(path) ?? path));
    return [sessionFolder(access), ...ownRoots(access)].find((root) => root && folder && isUnder(folder, root));
  }

  function isAllowed(path: string, access?: FileAccess): boolean {
    const real = realPath(resolve(path));
    return real !== undefined && (roots(access).some((root) => isUnder(real, root)) || isUnder(real, modelsFile()));
  }

  function judgeChange(path: string, access: FileAccess = {}): ReturnType<PathGuard["judgeChange"]> {
    const entry = placeOfEntry(resolve(path));
    const isWithin = (root: string) => entry !== undefined && isUnder(entry, root);
    if (!entry || !roots(access).some(isWithin) || shownFolders().some(isWithin)) return "outside";
    const workspaces = realPath(getAgentWorkspacesDir())!;
    const folders = listAgentWorkspaces().map(({ slug }) => resolveWorkspaceFilesPath(slug));
    const holdsWorkspace = [workspaces, sessionFolder(access), ...folders].some(
      (folder) => folder && isPathWithinRoot(realPath(folder) ?? folder, entry),
    );
    return holdsWorkspace || dirname(entry) === workspaces ? "whole-project" : "allowed";
  }

  async function isAllowedWithWorktrees(path: string, access: FileAccess = {}): Promise<boolean> {
    if (isAllowed(path, access)) return true;
    const repository = await getMainRepoRoot(path);
    if (!repository) return false;
    if (isAllowed(repository, access)) return true;
    const wanted = comparable(repository);
    for (const root of roots(access)) {
      const folder = folderOf(root);
      const main = folder && (await getMainRepoRoot(folder));
      if (main && comparable(main) === wanted) return true;
    }
    for (const slug of slugsOf(access)) {
      for (const { repoPath } of await getWorktreeRepos(slug).catch(() => [])) {
        if (comparable((await getMainRepoRoot(repoPath)) ?? repoPath) === wanted) return true;
      }
    }
    return false;
  }

  return {
    isAllowed,
    judgeChange,
    isAllowedWithWorktrees,
    allowedBases: (access = {}) => (access.candidateBasePaths ?? []).filter((path) => isAllowed(path, access)),
    sessionFolder,
    projectOf,
    roots,
  };
}

/**
 * False for a path on another computer outside these folders, which a message or a document of a stranger may name.
 * Nothing is looked at here, either.
 */
export function mayLookUnasked(path: string, folders: readonly string[]): boolean {
  return !isNetworkPath(path) || folders.some((folder) => isPathWithinRoot(resolve(path), resolve(folder)));
}

/** Reads the data that a page has sent with a path. Members of a wrong type are left out. */
export function readFileAccess(value: unknown): FileAccess {
  if (!isRecord(value)) return {};
  const { sessionId, workspaceSlug, candidateBasePaths, unasked } = value;
  return {
    ...(unasked === true && { unasked }),
    ...(typeof sessionId === "string" && { sessionId }),
    ...(typeof workspaceSlug === "string" && { workspaceSlug }),
    ...(Array.isArray(candidateBasePaths) && {
      candidateBasePaths: candidateBasePaths.filter((path) => typeof path === "string" && path !== ""),
    }),
  };
}

function placeOfEntry(path: string): string | undefined {
  try {
    if (!lstatSync(path).isSymbolicLink()) return realPath(path);
    const folder = realPath(dirname(path));
    return folder && join(folder, basename(path));
  } catch {
    return undefined;
  }
}

function folderOf(root: string): string | undefined {
  try {
    return statSync(root).isDirectory() ? root : dirname(root);
  } catch {
    return undefined;
  }
}

function comparable(repository: string): string {
  return normalizeGitRoot(realPath(repository) ?? repository).replace(/\/+$/, "");
}
