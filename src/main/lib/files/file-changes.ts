// Renames and moves files for a page. Nothing is ever overwritten. If the path is a link, the link itself is changed,
// not its target.
import { randomUUID } from "node:crypto";
import { cp, lstat, rm, stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { fsErrorCode, renameSoon } from "../../../host/busy-files.ts";
import { isPathWithinRoot } from "../storage/real-path.ts";
import { explainLackOfRoom } from "../storage/write-failure.ts";

const NO_RIGHT = "没有权限改动这个文件或它所在的文件夹";
const REASONS: Record<string, string> = {
  EACCES: NO_RIGHT,
  EPERM: NO_RIGHT,
  EROFS: "它所在的磁盘是只读的",
  EBUSY: "文件正被其他程序使用",
  ENOENT: "文件或文件夹已经不在了",
  ENAMETOOLONG: "文件名太长",
};

/** Errors of the system are replaced by a text in Chinese, since pages don't show them. */
export function rethrowExplained(error: unknown): never {
  const reason = REASONS[fsErrorCode(error) ?? ""] ?? explainLackOfRoom(error);
  throw reason ? new Error(reason, { cause: error }) : error;
}

export async function renameEntry(path: string, newName: string): Promise<string> {
  if (!newName.trim()) throw new Error("文件名不能为空");
  if (/[/\\]|\.\./.test(newName)) throw new Error('文件名不能包含路径分隔符或 ".."');
  const target = join(dirname(path), newName);
  // On systems that ignore case, the new name may already lead to the entry itself.
  if ((await exists(target)) && !(await isSameEntry(path, target))) throw new Error("同名文件已存在");
  await renameSoon(path, target);
  return target;
}

export async function movePathSafely(sourcePath: string, targetDir: string): Promise<string> {
  const source = resolve(sourcePath);
  const folder = resolve(targetDir);
  const target = join(folder, basename(source));
  if (!(await stat(folder)).isDirectory()) throw new Error("目标路径不是文件夹");
  if (target === source) return target;
  if (isPathWithinRoot(target, source)) throw new Error("不能把文件夹移动到它自己里面");
  if (await exists(target)) throw new Error(`目标文件已存在: ${basename(source)}`);
  try {
    await renameSoon(source, target);
  } catch (error) {
    if (fsErrorCode(error) !== "EXDEV") throw error;
    await moveToOtherVolume(source, target);
  }
  return target;
}

/** Copied under another name first, so that the target appears at once and complete. */
async function moveToOtherVolume(source: string, target: string): Promise<void> {
  const copy = join(dirname(target), `.${basename(target)}.${randomUUID().slice(0, 8)}.moving`);
  try {
    const options = { recursive: true, errorOnExist: true, force: false, preserveTimestamps: true };
    await cp(source, copy, { ...options, verbatimSymlinks: true });
    if (await exists(target)) throw new Error(`目标文件已存在: ${basename(target)}`);
    await renameSoon(copy, target);
  } catch (error) {
    await rm(copy, { recursive: true, force: true });
    throw error;
  }
  try {
    await rm(source, { recursive: true });
  } catch (error) {
    throw new Error(`已复制到目标，但未能删除源文件: ${errorMessage(error)}`, { cause: error });
  }
}

/** True also if the path can't be examined: only a name that is certainly free may be used. */
export async function exists(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    (error) => !["ENOENT", "ENOTDIR", "ENAMETOOLONG"].includes(fsErrorCode(error) ?? ""),
  );
}

async function isSameEntry(one: string, other: string): Promise<boolean> {
  const [a, b] = await Promise.all([lstat(one), lstat(other)]);
  return a.ino === b.ino && a.dev === b.dev && one.toLowerCase() === other.toLowerCase();
}
