// Removes, renames and moves files and folders that another program, such as a virus scanner, may use for a moment. All
// functions block the thread while they wait, for at most 750 ms.
import { randomBytes } from "node:crypto";
import { cpSync, existsSync, lstatSync, type RmOptions, realpathSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { fsErrorCode, RETRYABLE_FS_CODES, renameWhenFree, retryWhileBusy } from "../../../host/busy-files.ts";
import { isPathWithinRoot } from "./real-path.ts";

export function rmSyncWithRetry(target: string, options?: RmOptions): void {
  retryWhileBusy(() => rmSync(target, options));
}

/** For a file that may stay if another program holds it. */
export function removeIfFree(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch (error) {
    console.warn("[fs-retry] 文件仍在使用，没有删除:", path, error);
  }
}

/** Moves a file or folder, even to another volume, and replaces the target. */
export function renameWithRetry(srcPath: string, destPath: string): void {
  try {
    renameWhenFree(srcPath, destPath, 1);
  } catch (error) {
    const code = fsErrorCode(error) ?? "";
    if (code !== "EXDEV" && !RETRYABLE_FS_CODES.has(code)) throw error;
    moveByCopying(srcPath, destPath);
  }
}

/** Returns false if the target exists. Doesn't move to another volume. */
export function renameIfDestinationAbsentWithRetry(srcPath: string, destPath: string): boolean {
  return retryWhileBusy(() => {
    if (existsSync(destPath)) return false;
    try {
      renameWhenFree(srcPath, destPath, 1);
      return true;
    } catch (error) {
      if (existsSync(destPath)) return false;
      throw error;
    }
  });
}

/** The old target is removed when the copy is complete, and the source after that. */
function moveByCopying(srcPath: string, destPath: string): void {
  if (contains(destPath, srcPath)) throw new Error(`Cannot move ${srcPath} onto ${destPath}, which contains it`);
  const mark = randomBytes(4).toString("hex");
  const copy = `${destPath}.moving-${mark}`;
  const replaced = `${destPath}.replaced-${mark}`;
  try {
    // Keeps relative links, since absolute ones would lead into the source, which is removed.
    cpSync(srcPath, copy, { recursive: true, force: true, preserveTimestamps: true, verbatimSymlinks: true });
    swapIn(copy, destPath, replaced);
  } catch (error) {
    removeLeftover(copy);
    throw error;
  }
  removeLeftover(replaced);
  rmSyncWithRetry(srcPath, { recursive: true, force: true });
}

function swapIn(copy: string, destPath: string, replaced: string): void {
  const occupied = lstatSync(destPath, { throwIfNoEntry: false }) !== undefined;
  if (occupied) renameWhenFree(destPath, replaced);
  try {
    renameWhenFree(copy, destPath);
  } catch (error) {
    if (occupied) renameWhenFree(replaced, destPath);
    throw error;
  }
}

function removeLeftover(path: string): void {
  try {
    rmSyncWithRetry(path, { recursive: true, force: true });
  } catch (error) {
    console.warn("[fs-retry] 回滚目标目录失败:", path, error);
  }
}

/** Whether the path is the folder or inside it, with links resolved. */
function contains(folder: string, path: string): boolean {
  if (!existsSync(folder)) return false;
  // The path's last part isn't resolved, since a link is moved itself.
  const place = join(realpathSync(dirname(path)), basename(path));
  return isPathWithinRoot(place, realpathSync(folder));
}
