// Finds the Git repositories at, above and below a folder. Paths are absolute and have "/", so that they can be
// compared on all systems.
import { existsSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { runGitCommand } from "./run-git.ts";

const SEARCH_DEPTH = 3;

export function normalizeGitRoot(path: string): string {
  return resolve(path).replaceAll("\\", "/");
}

/** The repository that contains the folder comes first, then those below it. */
export async function findAllGitRoots(folder: string): Promise<string[]> {
  if (!existsSync(folder)) return [];
  const enclosing = await findEnclosingRoot(folder);
  const below = (await findRootsBelow(folder)).map(normalizeGitRoot);
  return [...new Set(enclosing ? [enclosing, ...below] : below)];
}

/** Returns the first repository. Folders below are only searched if necessary, since a workspace may have thousands. */
export async function findGitRoot(folder: string): Promise<string | undefined> {
  return (await findEnclosingRoot(folder)) ?? (await findAllGitRoots(folder))[0];
}

export async function findEnclosingRoot(folder: string): Promise<string | undefined> {
  const root = await runGitCommand(["rev-parse", "--show-toplevel"], folder, { quiet: true });
  return root && existsSync(root) ? normalizeGitRoot(root) : undefined;
}

/** Doesn't search inside repositories. */
async function findRootsBelow(folder: string, depth = SEARCH_DEPTH): Promise<string[]> {
  if (depth === 0) return [];
  const names = await readdir(folder).catch(() => [] as string[]);
  const roots = names.includes(".git") ? [folder] : [];
  for (const name of names.filter((candidate) => !candidate.startsWith(".") && candidate !== "node_modules")) {
    const path = join(folder, name);
    const isFolder = (await stat(path).catch(() => undefined))?.isDirectory();
    if (!isFolder) continue;
    if (existsSync(join(path, ".git"))) roots.push(path);
    else roots.push(...(await findRootsBelow(path, depth - 1)));
  }
  return roots;
}

/** The ".git" folder that all worktrees of a repository share. */
export async function getGitCommonDir(path: string): Promise<string | undefined> {
  if (!existsSync(path)) return undefined;
  const args = ["rev-parse", "--path-format=absolute", "--git-common-dir"];
  const folder = await runGitCommand(args, path, { quiet: true });
  return folder ? normalizeGitRoot(folder) : undefined;
}

/** For a linked worktree, the repository that it belongs to. */
export async function getMainRepoRoot(path: string): Promise<string | undefined> {
  const commonDir = await getGitCommonDir(path);
  return commonDir && dirname(commonDir);
}
