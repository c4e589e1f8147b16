// The worktrees of a repository.
import { existsSync } from "node:fs";
import { basename } from "node:path";
import type { GitWorktree } from "@velmora/shared/types/git.ts";
import { findGitRoot, getMainRepoRoot, normalizeGitRoot } from "./git-roots.ts";
import { runGitCommand } from "./run-git.ts";

/** In Git's order. Worktrees whose folder is gone are left out. */
export async function listWorktrees(path: string): Promise<GitWorktree[]> {
  const root = await findGitRoot(path);
  const output = root && (await runGitCommand(["worktree", "list", "--porcelain"], root, { quiet: true }));
  if (!output) return [];
  const main = normalizeGitRoot((await getMainRepoRoot(root)) ?? root);
  return output.split(/\n{2,}/).flatMap((block) => readWorktree(block.split("\n"), main));
}

function readWorktree(lines: readonly string[], main: string): GitWorktree[] {
  const read = (start: string) => lines.find((line) => line.startsWith(start))?.slice(start.length);
  const path = read("worktree ");
  if (!path || read("prunable") !== undefined || !existsSync(path)) return [];
  const branch = read("branch refs/heads/") ?? (lines.includes("detached") ? "(detached)" : "unknown");
  const head = (read("HEAD ") ?? "").slice(0, 7);
  return [{ name: basename(path), path, branch, head, isMain: normalizeGitRoot(path) === main }];
}
