// The changes of one file in a repository, its two versions, and a way to undo them. Paths are always taken literally,
// never as patterns.
import { readFile, stat } from "node:fs/promises";
import { isAbsolute, join, relative, resolve, sep } from "node:path";
import type { GitDiffContents, GitDiffContentsInput, GitFileInput } from "@velmora/shared/types/git.ts";
import { isPathWithinRoot, realPath, resolveGuardedRealPath } from "../storage/real-path.ts";
import { findGitRoot } from "./git-roots.ts";
import { decodeText, isBinary } from "./plain-text.ts";
import type { RunOnFile } from "./run-edits.ts";
import { readGitOutput, runGitCommand } from "./run-git.ts";

const MAX_FILE_BYTES = 10 * 1024 * 1024;
const NOTHING = new Uint8Array();
const LITERAL = "--literal-pathspecs";

/** The changes that aren't staged, as Git prints them. */
export async function getFileDiff({ dirPath, filePath, gitRoot }: GitFileInput): Promise<string> {
  const root = gitRoot || (await findGitRoot(dirPath));
  const path = root && safePathOrWarn(root, filePath, "getFileDiff 拒绝不安全路径:");
  return (path && (await runGitCommand([LITERAL, "diff", "--", path], root))) || "";
}

/**
 * The file's present text, and the one from before the session's last run that has changed it. If the run itself has
 * committed, the text before that is used. If Git has no such version, the run's own edits are undone in the present
 * text.
 */
export async function getDiffContents(
  input: GitDiffContentsInput,
  findRun: (path: string) => Promise<RunOnFile | undefined> = async () => undefined,
): Promise<GitDiffContents | null> {
  const { dirPath, filePath, gitRoot, baseRef } = input;
  const found = gitRoot || (await findGitRoot(dirPath));
  // A repository that was found below the folder may not contain the file.
  const root = gitRoot || (found && toSafePath(found, filePath) ? found : undefined);
  const path = safePathOrWarn(
    root ?? dirPath,
    filePath,
    `getDiffContents 拒绝不安全路径${root ? "" : "（无 git root）"}:`,
  );
  if (!path) return null;
  const file = join(root ?? dirPath, path);
  const run = await findRun(realPath(file) ?? file);
  const since = root && run && !baseRef ? await findHeadAt(root, run.startedAt) : "HEAD";
  const before = root && (await readVersion(root, baseRef || since, path));
  const after = await readWorkingCopy(file, "文件超过大小上限，跳过读取:");
  const nothing = { oldContent: "", newContent: "" };
  if (before === null || !after) return { ...nothing, isTooLarge: true };
  if (isBinary(before || NOTHING) || isBinary(after)) return { ...nothing, isBinary: true };
  const newContent = toText(after);
  if (before) return { oldContent: toText(before), newContent };
  if (run) return undoRun(run, newContent);
  // A file that Git doesn't know counts as new. Without a repository, nothing is known about it.
  return { oldContent: root ? "" : newContent, newContent };
}

/** The same for a file anywhere else, if the session itself has changed it. */
export async function getOwnChanges(
  filePath: string,
  findRun: (path: string) => Promise<RunOnFile | undefined>,
): Promise<GitDiffContents | null> {
  const file = isAbsolute(filePath) ? realPath(filePath) : undefined;
  const run = file && (await findRun(file));
  const after = run && (await readWorkingCopy(file, "文件超过大小上限，跳过读取:"));
  return run && after && !isBinary(after) ? undoRun(run, toText(after)) : null;
}

function undoRun(run: RunOnFile, newContent: string): GitDiffContents {
  const oldContent = run.textBefore(newContent);
  return { oldContent, newContent, ...(!run.isKnown && { hasUnknownChanges: true }) };
}

export async function getUntrackedContent({ dirPath, filePath, gitRoot }: GitFileInput): Promise<string> {
  const root = gitRoot || (await findGitRoot(dirPath)) || dirPath;
  const path = safePathOrWarn(root, filePath, "getUntrackedContent 拒绝不安全路径:");
  return toText((path && (await readWorkingCopy(join(root, path), "未追踪文件超过大小上限:"))) || NOTHING);
}

/** Resets the file to the last commit, also in the index. */
export async function revertFile({ dirPath, filePath, gitRoot }: GitFileInput): Promise<void> {
  const root = gitRoot || (await findGitRoot(dirPath));
  if (!root) throw new Error("未找到 Git 仓库");
  const path = toSafePath(root, filePath);
  if (!path || (await isFolder(root, path))) throw new Error(`不安全的路径: ${filePath}`);
  const restore = ["restore", "--staged", "--worktree", "--", path];
  if ((await runGitCommand([LITERAL, ...restore], root)) === undefined) {
    throw new Error(`还原失败: git ${restore.join(" ")}`);
  }
}

/** Also true for a folder that was deleted, but is still in Git. */
async function isFolder(root: string, path: string): Promise<boolean> {
  if ((await stat(join(root, path)).catch(() => null))?.isDirectory()) return true;
  const below = [LITERAL, "ls-files", "--with-tree=HEAD", "--", `${path}/`];
  return Boolean(await runGitCommand(below, root, { quiet: true }));
}

/** The path from the repository's root, with "/". Undefined if it leads out of it, even through a link. */
function toSafePath(root: string, filePath: string): string | undefined {
  const realRoot = realPath(root) ?? resolve(root);
  if (isAbsolute(filePath)) {
    const real = realPath(filePath);
    return real && isPathWithinRoot(real, realRoot) ? relative(realRoot, real).replaceAll(sep, "/") : undefined;
  }
  if (filePath.includes("..")) return undefined;
  try {
    const isInside = isPathWithinRoot(resolveGuardedRealPath(join(realRoot, filePath)), realRoot);
    return isInside ? filePath.replaceAll(sep, "/") : undefined;
  } catch {
    // The path is invalid, or leads through a file.
    return undefined;
  }
}

function safePathOrWarn(root: string, filePath: string, warning: string): string | undefined {
  const path = toSafePath(root, filePath);
  if (!path) console.warn(`[git-diff-service] ${warning}`, filePath);
  return path;
}

/** The commit that was checked out when the run began, from Git's own log, whose times are in seconds. */
async function findHeadAt(root: string, startedAt: number): Promise<string> {
  const place = ["rev-parse", "--path-format=absolute", "--git-path", "logs/HEAD"];
  const log = await readFile((await runGitCommand(place, root, { quiet: true })) ?? "", "utf8").catch(() => "");
  for (const [, from = "", to = "", time, action] of log.matchAll(/^(\w+) (\w+) .*> (\d+) \S+\t(\w*)/gm)) {
    if (Number(time) < Math.floor(startedAt / 1000)) continue;
    // The first entry of a log: after a clone, the commit that was copied; in a new repository, nothing.
    return /^0+$/.test(from) && action !== "commit" ? to : from;
  }
  return "HEAD";
}

/** Undefined if the revision doesn't contain the file. Null if it is too large. */
async function readVersion(root: string, revision: string, path: string): Promise<Uint8Array | null | undefined> {
  if (revision.startsWith("-")) return undefined;
  const object = `${revision}:./${path}`;
  const size = await runGitCommand(["cat-file", "-s", object], root, { quiet: true });
  if (Number(size) > MAX_FILE_BYTES) return null;
  return size ? readGitOutput(["cat-file", "blob", object], root) : undefined;
}

/** Empty if the file is gone or can't be read. Null if it is too large. */
async function readWorkingCopy(path: string, tooLarge: string): Promise<Uint8Array | null> {
  try {
    const { size } = await stat(path);
    if (size <= MAX_FILE_BYTES) return await readFile(path);
    console.warn(`[git-diff-service] ${tooLarge}`, path, size);
    return null;
  } catch {
    return NOTHING;
  }
}

function toText(bytes: Uint8Array): string {
  return decodeText(bytes).replaceAll("\r\n", "\n");
}
