// Lists, copies and removes folders of any size without blocking the core. Links are never followed.
import { randomUUID } from "node:crypto";
import type { Dirent, Stats } from "node:fs";
import { copyFile, lstat, mkdir, opendir, rm, rmdir, unlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fsErrorCode, RETRYABLE_FS_CODES, renameSoon } from "../../../host/busy-files.ts";
import { renameWithRetry } from "./fs-retry.ts";

/** Sorting more names than this would take too long. */
const MAX_SORTED = 10_000;
const BATCH = 64;
const BUSY_WAITS_MS = [50, 100, 200, 400];

/** Sorted by name, unless there are too many. Empty if the folder doesn't exist. */
export async function listEntries(folder: string): Promise<Dirent[]> {
  const entries: Dirent[] = [];
  try {
    for await (const entry of await opendir(folder, { bufferSize: 512 })) entries.push(entry);
  } catch (error) {
    if (fsErrorCode(error) !== "ENOENT") throw error;
  }
  return entries.length > MAX_SORTED ? entries : entries.sort((one, other) => (one.name < other.name ? -1 : 1));
}

/** Doesn't follow links. Undefined if the path doesn't exist. */
export async function statusOf(path: string): Promise<Stats | undefined> {
  try {
    return await lstat(path);
  } catch (error) {
    if (fsErrorCode(error) === "ENOENT" || fsErrorCode(error) === "ENOTDIR") return undefined;
    throw error;
  }
}

/** Processes a few items at a time. If one fails, the error is thrown when the others of its batch have ended. */
export async function inBatches<Item>(items: readonly Item[], work: (item: Item) => Promise<unknown>): Promise<void> {
  for (let start = 0; start < items.length; start += BATCH) {
    const outcomes = await Promise.allSettled(items.slice(start, start + BATCH).map(work));
    for (const outcome of outcomes) if (outcome.status === "rejected") throw outcome.reason;
  }
}

/** Removes a file, a link, or a folder with everything in it. Does nothing if it doesn't exist. */
export async function removeTree(path: string): Promise<void> {
  if (!(await statusOf(path))?.isDirectory()) return removeOne(unlink, path);
  const entries = await listEntries(path);
  await inBatches(
    entries.filter((entry) => !entry.isDirectory()),
    ({ name }) => removeOne(unlink, join(path, name)),
  );
  for (const entry of entries) if (entry.isDirectory()) await removeTree(join(path, entry.name));
  await removeOne(rmdir, path);
}

async function removeOne(remove: (path: string) => Promise<void>, path: string, attempt = 0): Promise<void> {
  try {
    await remove(path);
  } catch (error) {
    const code = fsErrorCode(error) ?? "";
    if (code === "ENOENT") return;
    if (!RETRYABLE_FS_CODES.has(code) || attempt === BUSY_WAITS_MS.length) throw error;
    await pause(BUSY_WAITS_MS[attempt]);
    await removeOne(remove, path, attempt + 1);
  }
}

export interface CopyOptions {
  /** Whether an existing file may be replaced. By default none is. */
  replaces?(target: string, source: string): boolean;
  /** Files may be moved instead of copied, since the source will be deleted. It must contain no links then. */
  move?: boolean;
}

/**
 * Copies the regular files below a folder, and returns how many. Existing files and links that have the name of a
 * folder stay.
 */
export async function copyFiles(source: string, target: string, options: CopyOptions = {}): Promise<number> {
  await mkdir(target, { recursive: true });
  const entries = await listEntries(source);
  let copied = 0;
  await inBatches(
    entries.filter((entry) => entry.isFile()),
    async ({ name }) => {
      if (await copyWholeFile(join(source, name), join(target, name), options)) copied += 1;
    },
  );
  for (const { name } of entries.filter((entry) => entry.isDirectory())) {
    const [from, to] = [join(source, name), join(target, name)];
    const there = await statusOf(to);
    if (there?.isDirectory() === false) continue;
    const isMoved = !there && options.move && (await renames(from, to));
    copied += isMoved ? await countFiles(to) : await copyFiles(from, to, options);
  }
  return copied;
}

/** All that isn't a folder. */
export async function countFiles(folder: string): Promise<number> {
  let count = 0;
  for (const entry of await listEntries(folder)) {
    count += entry.isDirectory() ? await countFiles(join(folder, entry.name)) : 1;
  }
  return count;
}

/**
 * The file appears only when it is complete, since an incomplete one would count as existing. Returns false if it was
 * left out.
 */
export async function copyWholeFile(source: string, target: string, options: CopyOptions = {}): Promise<boolean> {
  const there = await statusOf(target);
  if (there && !(there.isFile() && options.replaces?.(target, source))) return false;
  if (options.move && (await renames(source, target))) return true;
  await writeWhole(target, (temporary) => copyFile(source, temporary));
  return true;
}

/**
 * `write` gets the path of a temporary file. Its name is short, since the file's own name may have the greatest
 * possible length.
 */
export async function writeWhole(target: string, write: (temporary: string) => Promise<unknown>): Promise<void> {
  const temporary = join(dirname(target), `.${randomUUID()}.tmp`);
  try {
    await write(temporary);
    if (!(await renames(temporary, target))) renameWithRetry(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** False if the file is on another volume or in use. The caller then copies it, which also reports other errors. */
function renames(from: string, to: string): Promise<boolean> {
  return renameSoon(from, to, 1).then(
    () => true,
    () => false,
  );
}
