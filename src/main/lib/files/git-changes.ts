// Finds the changed files in the repositories that a session works in. Git prints real paths, so all paths here are
// real ones.
import { statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { GitChangedFile, GitChangeSet, GitUntrackedFile } from "@velmora/shared/types/git.ts";
import { isPathWithinRoot, realPath, resolveGuardedRealPath } from "../storage/real-path.ts";
import { findAllGitRoots, findEnclosingRoot, getGitCommonDir, normalizeGitRoot } from "./git-roots.ts";
import { readGitOutput, runGitCommand } from "./run-git.ts";

const FETCH_PAUSE_MS = 30_000;

export const emptyChangeSet = (): GitChangeSet => ({
  isGitRepo: false,
  files: [],
  untrackedFiles: [],
  gitRootNames: [],
});

/** Searches all repositories at, above or below these paths, but returns only files that are under them. */
export async function getUnstagedChanges(
  dirPath: string,
  sessionPath?: string,
  workspaceFilesPath?: string,
  extraPaths: readonly string[] = [],
): Promise<GitChangeSet> {
  const candidates = [dirPath, sessionPath, workspaceFilesPath, ...extraPaths].flatMap(toCandidate);
  const roots = new Set<string>();
  for (const { path, isFolder } of candidates) {
    for (const root of await findAllGitRoots(isFolder ? path : dirname(path)))
      roots.add(normalizeGitRoot(realPath(root) ?? root));
  }
  const isWanted = ({ gitRoot, filePath }: GitUntrackedFile) => {
    const file = join(gitRoot, filePath);
    return candidates.some(({ path, isFolder }) => (isFolder ? isPathWithinRoot(file, path) : file === path));
  };
  const [session, workspace] = [sessionPath, workspaceFilesPath].map((path) => path && realPath(path));
  const sourceOf = ({ gitRoot, filePath }: GitChangedFile): GitChangedFile["source"] => {
    const isIn = (folder?: string) => folder && isPathWithinRoot(join(gitRoot, filePath), folder);
    if (isIn(session)) return isIn(workspace) ? "both" : "session";
    return isIn(workspace) ? "workspace" : "none";
  };

  const changes = { ...emptyChangeSet(), isGitRepo: roots.size > 0 };
  for (const root of roots) {
    const files = (await listChanges(root, "HEAD", "modified")).filter(isWanted);
    changes.files = changes.files.concat(files.map((file) => ({ ...file, source: sourceOf(file) })));
    changes.untrackedFiles = changes.untrackedFiles.concat((await listUntracked(root)).filter(isWanted));
    changes.gitRootNames.push(basename(root));
  }
  return changes;
}

/** If the path can't be examined, it counts as a file, which may have been deleted. */
function toCandidate(given: string | undefined): { path: string; isFolder: boolean }[] {
  if (!given) return [];
  try {
    const path = resolveGuardedRealPath(given);
    const status = statSync(path, { throwIfNoEntry: false });
    const isFolder = status?.isDirectory() ?? false;
    return !status || isFolder || status.isFile() ? [{ path, isFolder }] : [];
  } catch {
    return [{ path: given, isFolder: false }];
  }
}

/** Returns what a worktree's branch has changed since it was created, and what isn't committed yet. */
export async function getWorktreeChanges(worktreePath: string, baseBranch = "origin/main"): Promise<GitChangeSet> {
  const root = await findEnclosingRoot(worktreePath);
  if (!root) return emptyChangeSet();
  await refreshRemote((await getGitCommonDir(root)) ?? root, root);
  const committed = baseBranch.startsWith("-") ? [] : await listChanges(root, `${baseBranch}...HEAD`, "untracked");
  const files = new Map(committed.map((file) => [file.filePath, file]));
  for (const file of await listChanges(root, "HEAD", "modified")) {
    const known = files.get(file.filePath);
    if (known) {
      known.additions += file.additions;
      known.deletions += file.deletions;
    } else files.set(file.filePath, file);
  }
  const untrackedFiles = (await listUntracked(root)).filter(({ filePath }) => !files.has(filePath));
  return { isGitRepo: true, files: [...files.values()], untrackedFiles, gitRootNames: [basename(root)] };
}

/** For each repository, its last fetch. All its worktrees share it. */
const fetches = new Map<string, { startedAt: number; done: Promise<unknown> }>();

/** The pause is longer than a fetch can take, so there are never two at once. */
async function refreshRemote(repository: string, folder: string): Promise<void> {
  const last = fetches.get(repository);
  if (!last || Date.now() - last.startedAt >= FETCH_PAUSE_MS) {
    const done = runGitCommand(["fetch", "origin", "main", "--quiet"], folder, { quiet: true });
    fetches.set(repository, { startedAt: Date.now(), done });
  }
  await fetches.get(repository)?.done;
}

async function listChanges(
  gitRoot: string,
  revisions: string,
  added: GitChangedFile["status"],
): Promise<GitChangedFile[]> {
  const fields = await readFields(["diff", revisions, "--name-status", "-z", "--"], gitRoot);
  const counts = readLineCounts(await readFields(["diff", revisions, "--numstat", "-z", "--"], gitRoot));
  const statuses: Record<string, GitChangedFile["status"]> = {
    A: added,
    D: "deleted",
    M: "modified",
    T: "modified",
    R: "modified",
    C: "modified",
  };
  const files: GitChangedFile[] = [];
  for (let index = 0; index < fields.length; index++) {
    const letter = fields[index]![0]!;
    // For renamed and copied files, the old name comes first.
    index += "RC".includes(letter) ? 2 : 1;
    const [filePath = "", status] = [fields[index], statuses[letter]];
    if (!status || !isShown(filePath)) continue;
    files.push({ filePath, status, additions: 0, deletions: 0, ...counts.get(filePath), source: "none", gitRoot });
  }
  return files;
}

function readLineCounts(fields: string[]): Map<string, { additions: number; deletions: number }> {
  const counts = new Map<string, { additions: number; deletions: number }>();
  for (let index = 0; index < fields.length; index++) {
    const [additions, deletions, ...name] = fields[index]!.split("\t");
    const path = name.join("\t");
    // If the name is empty, the old and the new name follow.
    if (!path) index += 2;
    counts.set(path || fields[index]!, { additions: Number(additions) || 0, deletions: Number(deletions) || 0 });
  }
  return counts;
}

async function listUntracked(gitRoot: string): Promise<GitUntrackedFile[]> {
  const paths = await readFields(["ls-files", "--others", "--exclude-standard", "-z"], gitRoot);
  return paths.filter(isShown).map((filePath) => ({ filePath, gitRoot }));
}

async function readFields(args: string[], root: string): Promise<string[]> {
  return (await readGitOutput(args, root))?.toString().split("\0").slice(0, -1) ?? [];
}

/** False for files in hidden folders. */
function isShown(path: string): boolean {
  return !/(?:^|[/\\])\.[^/\\]*[/\\]/.test(path);
}
