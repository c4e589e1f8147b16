// Runs the installed Git, which never asks for anything and has a time limit, since a page may be waiting.
import { execFile } from "node:child_process";

const LIMIT_MS = 10_000;

/** Returns the trimmed output, or undefined if the command fails. With `quiet`, that isn't logged. */
export async function runGitCommand(args: readonly string[], cwd: string, options: { quiet?: boolean } = {}) {
  return (await readGitOutput(args, cwd, options))?.toString().trim();
}

/** The same, but returns the output byte for byte. */
export function readGitOutput(args: readonly string[], cwd: string, { quiet = false } = {}) {
  return new Promise<Buffer | undefined>((resolve) => {
    const options = {
      encoding: "buffer" as const,
      cwd,
      timeout: LIMIT_MS,
      maxBuffer: Number.POSITIVE_INFINITY,
      windowsHide: true,
      // Without optional locks, these commands never get in the way of the agent's own Git commands.
      env: { ...process.env, GIT_TERMINAL_PROMPT: "0", GIT_OPTIONAL_LOCKS: "0" },
    };
    // Makes Git print the names of files as they are, without escape sequences.
    execFile(
      "git",
      ["-c", "core.quotePath=false", "-c", "core.longpaths=true", ...args],
      options,
      (error, stdout, stderr) => {
        if (error?.killed) console.warn("[git-diff-service] git 命令超时:", args.join(" "));
        else if (error && !quiet)
          console.error("[git-diff-service] git 命令失败:", args.join(" "), stderr.toString().trim() || error);
        resolve(error ? undefined : stdout);
      },
    );
  });
}
