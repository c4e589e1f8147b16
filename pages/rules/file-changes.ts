// The files that a run has changed: which tools change files, the list of changes, and the marks in the file tree.
import { isSameOrInside, normalizePathForCompare, pathsEqual } from "./paths.ts";

export interface FileChange {
  path: string;
  kind: "created" | "edited";
  runId: string;
  updatedAt: number;
}

export const FILE_WRITE_TOOL_NAMES: readonly string[] = ["Write", "Edit", "MultiEdit", "NotebookEdit", "Update"];

/** Git commands that may change files on disk. */
export const GIT_MUTATION_PATTERN =
  /\bgit\s+(commit|checkout|reset|restore|stash|clean|add|rm|mv|pull|merge|rebase|cherry-pick|revert|switch|am|apply)\b/;

/** If it isn't known whether the file existed before, it counts as edited. */
export function fileChangeKind(toolName: string, existedBefore: boolean | undefined): FileChange["kind"] {
  return toolName === "Write" && existedBefore === false ? "created" : "edited";
}

/** Adds changes to the list. A file that is already listed keeps its place, and a created file stays "created". */
export function addFileChanges(
  changes: readonly FileChange[],
  added: readonly FileChange[],
  caseInsensitive = false,
): FileChange[] {
  const keyOf = ({ path }: FileChange) => normalizePathForCompare(path, caseInsensitive);
  const known = new Map(changes.map((change) => [keyOf(change), change]));
  const fresh = new Map<string, FileChange>();
  for (const change of added) {
    const key = keyOf(change);
    const list = known.has(key) ? known : fresh;
    list.set(key, { ...change, kind: list.get(key)?.kind === "created" ? "created" : change.kind });
  }
  return [...[...fresh.values()].reverse(), ...known.values()];
}

/** It stays until the next run begins, and is still true after the person has changed the file. */
export const LATEST_RUN = "本轮";

/**
 * Returns a function that tells a file's marks. The changes are grouped first because a run may have changed many
 * files.
 */
export function createFileChangeBadges(
  changes: readonly FileChange[],
  currentRunId: string | undefined,
): (path: string) => string[] {
  const keyOf = (path: string) => normalizePathForCompare(path, /^[A-Za-z]:/.test(path));
  const byFile = Map.groupBy(changes, ({ path }) => keyOf(path));
  return (path) => {
    const own = byFile.get(keyOf(path));
    if (!own) return [];
    const made = own.some((change) => change.kind === "created") ? "Velmora生成" : "Velmora修改";
    return own.some((change) => change.runId === currentRunId) ? [made, LATEST_RUN] : [made];
  };
}

const CHANGE_FADES_AFTER = 60_000;

/** Removes old marks. Returns the same map if there are none. */
export function pruneRecentChanges(
  recent: Map<string, Map<string, number>>,
  now: number,
): Map<string, Map<string, number>> {
  const isFresh = (time: number) => now - time < CHANGE_FADES_AFTER;
  if ([...recent.values()].every((files) => files.size > 0 && [...files.values()].every(isFresh))) return recent;
  const kept = new Map<string, Map<string, number>>();
  for (const [sessionId, files] of recent) {
    const fresh = new Map([...files].filter(([, time]) => isFresh(time)));
    if (fresh.size > 0) kept.set(sessionId, fresh);
  }
  return kept;
}

/** All files and folders on disk that belong to a session. */
export interface SessionScope {
  sessionExists: boolean;
  sessionPath?: string;
  sessionAttachedDirectories?: string[];
  sessionAttachedFiles?: string[];
  /** False if the workspace's attachments couldn't be read. Then none of the workspace's files count. */
  workspaceAttachmentsComplete: boolean;
  workspaceFilesPath?: string;
  workspaceAttachedDirectories?: string[];
  workspaceAttachedFiles?: string[];
}

export function filterPathsInSessionScope(paths: string[], scope: SessionScope, caseInsensitive = false): string[] {
  if (!scope.sessionExists) return [];
  const roots = [scope.sessionPath, ...(scope.sessionAttachedDirectories ?? [])];
  const files = [...(scope.sessionAttachedFiles ?? [])];
  if (scope.workspaceAttachmentsComplete) {
    roots.push(scope.workspaceFilesPath, ...(scope.workspaceAttachedDirectories ?? []));
    files.push(...(scope.workspaceAttachedFiles ?? []));
  }
  return paths.filter(
    (path) =>
      roots.some((root) => root && isSameOrInside(root, path, caseInsensitive)) ||
      files.some((file) => pathsEqual(file, path, caseInsensitive)),
  );
}
