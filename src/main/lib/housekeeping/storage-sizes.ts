// Computes how much space a folder takes. This is fast but not exact: links, installed dependencies and whatever can't
// be read aren't counted.
import type { Dirent } from "node:fs";
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { getAppTempDir } from "../storage/config-paths.ts";
import { inBatches, listEntries } from "../storage/folder-trees.ts";

const SKIP_DIRS = new Set(
  `node_modules .next .nuxt .git dist build .cache __pycache__ .venv venv .tox target .gradle .turbo .parcel-cache
  .svelte-kit .output`.split(/\s+/),
);
const MAX_FILE_SCAN = 100_000;
const MANAGED_TEMP_FOLDERS = ["previews", "installers", "migration", "screenshots", "icons", "discarded"];

export interface Size {
  bytes: number;
  /** The number of files. */
  count: number;
  /** The time of the latest change. */
  changedAt: number;
}

const noSize = (): Size => ({ bytes: 0, count: 0, changedAt: 0 });

export const managedTempFolders = () => MANAGED_TEMP_FOLDERS.map((name) => join(getAppTempDir(), name));

export const pathOf = ({ parentPath, name }: Dirent) => join(parentPath, name);

export const listQuietly = (folder: string): Promise<Dirent[]> => listEntries(folder).catch(() => []);

export async function getDirSize(folder: string, skipTopLevelDirs: readonly string[] = []): Promise<Size> {
  const size = noSize();
  const walk = async (path: string, skipped: readonly string[]) => {
    const entries = await listQuietly(path);
    const files = entries.filter((entry) => entry.isFile()).slice(0, MAX_FILE_SCAN - size.count);
    await addFiles(size, files);
    for (const entry of entries) {
      if (size.count >= MAX_FILE_SCAN) return;
      if (entry.isDirectory() && !SKIP_DIRS.has(entry.name) && !skipped.includes(entry.name))
        await walk(pathOf(entry), []);
    }
  };
  await walk(folder, skipTopLevelDirs);
  return size;
}

/** The sizes of these files, and of everything in these folders. */
export async function sizeOfEntries(entries: readonly Dirent[]): Promise<Size> {
  const size = noSize();
  await addFiles(
    size,
    entries.filter((entry) => entry.isFile()),
  );
  for (const entry of entries) if (entry.isDirectory()) add(size, await getDirSize(pathOf(entry)));
  return size;
}

export function sumSizes(sizes: readonly Size[]): Size {
  return sizes.reduce(add, noSize());
}

function addFiles(size: Size, files: readonly Dirent[]): Promise<void> {
  return inBatches(files, async (file) => {
    const status = await lstat(pathOf(file)).catch(() => undefined);
    if (status) add(size, { bytes: status.size, count: 1, changedAt: status.mtimeMs });
  });
}

function add(total: Size, { bytes, count, changedAt }: Size): Size {
  total.bytes += bytes;
  total.count += count;
  total.changedAt = Math.max(total.changedAt, changedAt);
  return total;
}
