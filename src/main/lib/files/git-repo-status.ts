// What a page shows of the Git repository that a folder lies in.
import { existsSync } from "node:fs";
import type { GitRepoStatus } from "@velmora/shared/types/git.ts";
import { runGitCommand } from "./run-git.ts";

/** Null if the folder doesn't exist. */
export async function getGitRepoStatus(folder: string): Promise<GitRepoStatus | null> {
  if (!existsSync(folder)) return null;
  const ask = async (...args: string[]) => (await runGitCommand(args, folder, { quiet: true })) || null;
  if ((await ask("rev-parse", "--is-inside-work-tree")) !== "true") {
    return { isRepo: false, branch: null, hasChanges: false, remoteUrl: null };
  }
  const [branch, changes, remoteUrl] = await Promise.all([
    ask("rev-parse", "--abbrev-ref", "HEAD"),
    ask("status", "--porcelain"),
    ask("config", "--get", "remote.origin.url"),
  ]);
  return { isRepo: true, branch, hasChanges: changes !== null, remoteUrl };
}
