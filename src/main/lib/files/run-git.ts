// Runs the installed Git. It never asks for anything and never takes long: a page may be waiting.
import { execFile } from "node:child_process";

const LIMIT_MS = 10_000;

/** The trimmed output, or nothing when the command fails. With `quiet`, "no" is an answer and not logged. */
export async function runGitCommand(args: readonly string[], cwd: string, options: { quiet?: boolean } = {}) {
  return (await readGitOutput(args, cwd, options))?.toString().trim();
}

/** The same, byte for byte. */
export function readGitOutput(args: readonly string[], cwd: string, { quiet = false } = {}) {
  return new Promise<Buffer | undefined>((resolve) => {
    const options = {
      encoding: "buffer" as const,
      cwd,
      timeout: LIMIT_MS,
      maxBuffer: Number.POSITIVE_INFINITY,
      windowsHide: true,
      // Without the optional lock, an agent's own Git command never finds the repository in use.
      env: { ...process.env, GIT_TERMINAL_PROMPT: "0", GIT_OPTIONAL_LOCKS: "0" },
    };
    // Names of files in other scripts come as they are, not as escape sequences.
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
