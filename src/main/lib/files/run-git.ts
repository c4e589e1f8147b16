// Runs the installed Git, which never asks for anything and has a time limit, since a page may be waiting. A repository
// may come from a stranger, and pages ask about it by themselves, so no program that its own settings name is run.
import { type ExecFileException, execFile } from "node:child_process";
import { devNull } from "node:os";
import { awayDisks, DiskAwayError } from "../storage/away-disks.ts";

const LIMIT_MS = 10_000;

const SETTINGS = [
  // Makes Git print the names of files as they are, without escape sequences.
  "core.quotePath=false",
  "core.longpaths=true",
  "core.fsmonitor=false",
  `core.hooksPath=${devNull}`,
  // A folder among the files of a repository can be one, too, with settings of its own.
  "safe.bareRepository=explicit",
  "protocol.ext.allow=never",
  "fetch.recurseSubmodules=false",
].flatMap((setting) => ["-c", setting]);

/** The other settings that name programs, or a filter that must not fail. */
const PROGRAM_SETTINGS = [
  String.raw`^filter\..*\.(clean|smudge|process|required)$`,
  String.raw`^core\.(sshcommand|gitproxy|askpass|alternaterefscommand)$`,
  String.raw`^credential\.(.*\.)?helper$`,
  String.raw`^remote\..*\.(uploadpack|vcs)$`,
].join("|");

const HARMLESS = [
  [".required", "false"],
  [".sshcommand", "ssh"],
  [".uploadpack", "git-upload-pack"],
] as const;

/** What `git lfs install --local` writes. */
const LFS = /^(?:git-lfs (?:clean|smudge|filter-process)(?: --skip)?(?: -- %f)?|true)$/;

/** Options without which these commands would run more programs, also those of submodules, which have own settings. */
const SAFE_OPTIONS: Partial<Record<string, readonly string[]>> = {
  diff: ["--no-ext-diff", "--no-textconv", "--ignore-submodules=dirty"],
  status: ["--ignore-submodules=dirty"],
  log: ["--no-show-signature"],
};

/** Returns the trimmed output, or undefined if the command fails. With `quiet`, that isn't logged. */
export async function runGitCommand(args: readonly string[], cwd: string, options: { quiet?: boolean } = {}) {
  return (await readGitOutput(args, cwd, options))?.toString().trim();
}

/** The same, but returns the output byte for byte. */
export async function readGitOutput(args: readonly string[], cwd: string, { quiet = false } = {}) {
  const at = args.findIndex((arg) => !arg.startsWith("-"));
  const command = args[at] ?? "";
  // These two only look at names and settings.
  const overrides = command === "rev-parse" || command === "config" ? [] : await overrideForeignPrograms(cwd);
  if (!overrides) return undefined;
  const safeArgs = [...overrides, ...args.slice(0, at + 1), ...(SAFE_OPTIONS[command] ?? []), ...args.slice(at + 1)];
  const { error, stdout, stderr } = await execute(safeArgs, cwd);
  if (error?.killed) console.warn("[git-diff-service] git 命令超时:", args.join(" "));
  else if (error && !quiet) console.error("[git-diff-service] git 命令失败:", args.join(" "), stderr.trim() || error);
  return error ? undefined : stdout;
}

/** Gives each such setting of the repository the person's own value, or a harmless one. Undefined if it can't. */
async function overrideForeignPrograms(cwd: string): Promise<string[] | undefined> {
  const list = (...options: string[]) => execute(["config", ...options, "-z", "--get-regexp", PROGRAM_SETTINGS], cwd);
  let { error, stdout } = await list("--show-scope");
  const isOldGit = error?.code === 129;
  // Before 2.26, Git can't say where a setting stands.
  if (isOldGit) ({ error, stdout } = await list());
  // Git ends with 1 if there are none.
  if (error && error.code !== 1) return undefined;
  const own = new Map<string, string[]>();
  const foreign = new Set<string>();
  const fields = stdout.toString().split("\0").slice(0, -1);
  while (fields.length > 0) {
    const scope = isOldGit ? "local" : fields.shift()!;
    const [name = "", value = ""] = fields.shift()!.split(/\n(.*)/s);
    const isForeign = scope === "local" || scope === "worktree";
    if (!isForeign || (name.startsWith("filter.lfs.") && LFS.test(value))) {
      own.set(name, [...(own.get(name) ?? []), value]);
    } else foreign.add(name);
  }
  // In an argument, the name would end at its first "=", and the setting would stay.
  if ([...foreign].some((name) => name.includes("="))) return undefined;
  return [...foreign].flatMap((name) => {
    const harmless = HARMLESS.find(([ending]) => name.endsWith(ending))?.[1] ?? "";
    return [harmless, ...(own.get(name) ?? [])].flatMap((value) => ["-c", `${name}=${value}`]);
  });
}

interface GitResult {
  error: ExecFileException | null;
  stdout: Buffer;
  stderr: string;
}

async function execute(args: readonly string[], cwd: string): Promise<GitResult> {
  // Even the start of a program would hang in such a folder.
  await awayDisks.ask([cwd]);
  if (awayDisks.isAway(cwd)) return { error: new DiskAwayError(cwd), stdout: Buffer.of(), stderr: "" };
  return new Promise((resolve) => {
    const options = {
      encoding: "buffer" as const,
      cwd,
      timeout: LIMIT_MS,
      maxBuffer: Number.POSITIVE_INFINITY,
      windowsHide: true,
      // Without optional locks, these commands never get in the way of the agent's own Git commands.
      env: { ...process.env, GIT_TERMINAL_PROMPT: "0", GIT_OPTIONAL_LOCKS: "0" },
    };
    execFile("git", [...SETTINGS, ...args], options, (error, stdout, stderr) =>
      resolve({ error, stdout, stderr: stderr.toString() }),
    );
  });
}
