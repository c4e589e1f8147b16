// Stores that survive a crash. A record is written to a companion file and renamed into place; the version before it
// stays beside it as a backup. A read falls back on these companions and repairs the main file.
import {
  chmodSync,
  copyFileSync,
  existsSync,
  linkSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { fsErrorCode, renameWhenFree, retryWhileBusy } from "../../../host/busy-files.ts";

const PERMISSION_BITS = 0o7777;

interface WriteOptions<Data> {
  /** Keeps a private store private. */
  mode?: number;
  skipBackup?: boolean;
  /** Waits until the device has the data. */
  flush?: boolean;
  /** For a store that knows a quicker way to the same text. */
  textOf?(data: Data): string | Uint8Array;
}

/** Writes the whole record. */
export function writeJsonFileAtomic<Data>(
  filePath: string,
  data: Data,
  { mode, skipBackup, flush, textOf = (record) => JSON.stringify(record, null, 2) }: WriteOptions<Data> = {},
): void {
  const { temporary, backup } = restrictAll(filePath, mode);
  if (!skipBackup && existsSync(filePath)) {
    try {
      keepAsBackup(filePath, backup);
      restrictFileMode(backup, mode);
    } catch {
      // The older backup stays, which is better than refusing to write.
    }
  }
  writeFileSync(temporary, textOf(data), { encoding: "utf8", mode, flush });
  renameWhenFree(temporary, filePath);
  restrictFileMode(filePath, mode);
}

/** The file gets a second name, under which it stays when the new one takes its place: much quicker than a copy. */
function keepAsBackup(filePath: string, backup: string): void {
  const linked = `${backup}.new`;
  try {
    rmSync(linked, { force: true });
    linkSync(filePath, linked);
    renameWhenFree(linked, backup, 1);
  } catch {
    // Not every file system has links.
    copyFileSync(filePath, backup);
  }
}

/** For texts that are written whole. There is no backup. */
export function writeTextFileAtomic(filePath: string, content: string): void {
  const temporary = `${filePath}.tmp`;
  writeFileSync(temporary, content, "utf8");
  renameWhenFree(temporary, filePath);
}

interface ReadOptions<T = unknown> {
  /** Keeps a private store private. */
  mode?: number;
  /** A value that it refuses counts as damaged. */
  accepts?(value: unknown): boolean;
  /** Finds the record elsewhere, or in what is left of a damaged text, when there is no usable companion. */
  rebuild?(damaged: string): T | null;
  /** Adds to the backup's record, which may be a write behind, what is found as for `rebuild`. */
  complete?(record: T, damaged: string): T;
}

/**
 * The stored record, or null when no readable version exists. Only for looking, since all who ask get the same one: who
 * writes it back uses `readJsonFileForUpdate`.
 */
export function readJsonFileSafe<T = unknown>(filePath: string, options?: ReadOptions<T>): T | null {
  const accepts = options?.accepts;
  const stamp = stampOf(filePath);
  const kept = stamp && keptRecords.get(filePath);
  if (kept && kept.stamp === stamp && kept.accepts === accepts) return kept.record as T;
  const { record, main } = recover(filePath, options);
  // A repair has changed the file.
  if (stamp && main.state === "readable" && stamp === stampOf(filePath)) {
    keptRecords.set(filePath, { stamp, accepts, record });
  } else keptRecords.delete(filePath);
  return (record as T | null) ?? rebuildFrom(main, options);
}

/** Nearly every step of a run looks at the same few files. They are read again when they have changed, whoever did it. */
const keptRecords = new Map<string, { stamp: string; accepts: ReadOptions["accepts"]; record: unknown }>();
const MAX_KEPT_BYTES = 1_000_000;
/** Two changes within so short a time may look like one. */
const ONE_MOMENT_MS = 100;

/** Tells one version of a file from another. Nothing when that isn't possible yet, or not worth it. */
function stampOf(filePath: string): string | undefined {
  const status = statSync(filePath, { throwIfNoEntry: false });
  if (!status || status.size > MAX_KEPT_BYTES) return undefined;
  const { ino, size, mtimeMs, ctimeMs } = status;
  return Date.now() - Math.max(mtimeMs, ctimeMs) > ONE_MOMENT_MS ? `${ino} ${size} ${mtimeMs} ${ctimeMs}` : undefined;
}

/** The same, but null only when the store is empty: a file that is there without a readable version throws. */
export function readJsonFileOrFail<T = unknown>(filePath: string, options?: ReadOptions<T>): T | null {
  const { record, main } = recover(filePath, options);
  if (record === null && main.state === "unreadable") throw main.error;
  const found = (record as T | null) ?? rebuildFrom(main, options);
  if (found === null && main.state === "damaged") throw new Error(`文件已损坏: ${filePath}`);
  return found;
}

/**
 * The stored record for a change that is written back, or null when the store starts empty. A damaged file without a
 * usable companion is set aside. Throws when the file can't be read or repaired, since the next write would destroy it.
 */
export function readJsonFileForUpdate<T = unknown>(filePath: string, options: ReadOptions<T> = {}): T | null {
  const { record, main } = recover(filePath, options);
  if (main.state === "unreadable") throw main.error;
  if (record !== null || main.state === "missing") return record as T | null;
  // Also without any content: that it was there once tells that records are missing.
  const aside = asidePath(filePath);
  const rebuilt = rebuildFrom(main, options);
  if (rebuilt === null) {
    renameWhenFree(filePath, aside);
  } else {
    // Until the new one is there, the damaged file keeps its place: without any, the store would start empty.
    try {
      copyFileSync(filePath, aside);
      writeJsonFileAtomic(filePath, rebuilt, { mode: options.mode, skipBackup: true, flush: true });
    } catch (error) {
      removeQuietly(aside);
      throw error;
    }
    console.log(`[数据恢复] 已按其余数据重建: ${filePath}`);
  }
  console.warn(`[数据恢复] 损坏的文件已保留为: ${aside}`);
  return rebuilt;
}

/** Whether a read with the same `accepts` would have to take the record from a companion, which may be a write behind. */
export function isJsonFileDamaged(filePath: string, accepts: (value: unknown) => boolean): boolean {
  const { state } = readVersion(filePath, accepts);
  return state === "damaged" || state === "blank";
}

/** A copy that was kept of the file when it was found damaged. It may hold records that the store has lost. */
export function findSetAsideCopy(filePath: string): string | undefined {
  const folder = dirname(filePath);
  const name = readdirSync(folder).find((candidate) => candidate.startsWith(`${basename(filePath)}.corrupt-`));
  return name && join(folder, name);
}

export function restrictFileMode(filePath: string, mode: number | undefined): void {
  if (mode === undefined || process.platform === "win32" || !existsSync(filePath)) return;
  if ((statSync(filePath).mode & PERMISSION_BITS) !== mode) chmodSync(filePath, mode);
}

function restrictAll(filePath: string, mode: number | undefined): { temporary: string; backup: string } {
  const companions = { temporary: `${filePath}.tmp`, backup: `${filePath}.bak` };
  for (const path of [filePath, companions.temporary, companions.backup]) restrictFileMode(path, mode);
  return companions;
}

const asidePath = (filePath: string) => `${filePath}.corrupt-${Date.now()}`;

const isPresent = (value: unknown): boolean => value !== null;

type Version =
  | { state: "readable"; record: unknown }
  | { state: "missing" }
  | { state: "blank" | "damaged"; text: string }
  | { state: "unreadable"; error: unknown };

/** The record of the first version that has one, and the state in which that leaves the main file. */
function recover<T>(
  filePath: string,
  { mode, accepts = isPresent, complete }: ReadOptions<T> = {},
): { record: unknown; main: Version } {
  const { temporary, backup } = restrictAll(filePath, mode);
  const main = readVersion(filePath, accepts);
  if (main.state === "readable") return { record: main.record, main };
  if (main.state === "damaged") console.warn(`[数据恢复] 主索引文件损坏: ${filePath}`);
  if (main.state === "unreadable") console.warn(`[数据恢复] 主索引文件无法读取: ${filePath}`, main.error);

  const serve = (record: unknown, source: string, repair: () => void): { record: unknown; main: Version } => {
    // An unreadable file may be whole, and newer than its companions.
    if (main.state === "unreadable") return { record, main };
    // The companion may be a write behind; only the damaged bytes still hold that one.
    const aside = main.state === "damaged" ? asidePath(filePath) : undefined;
    try {
      if (aside) copyFileSync(filePath, aside);
      repair();
      console.log(`[数据恢复] 从 ${source} 文件恢复: ${filePath}`);
      return { record, main: { state: "readable", record } };
    } catch (error) {
      if (aside) removeQuietly(aside);
      console.error(`[数据恢复] 无法修复: ${filePath}`, error);
      return { record, main: { state: "unreadable", error } };
    }
  };

  const unfinished = readVersion(temporary, accepts);
  if (unfinished.state === "readable") {
    return serve(unfinished.record, ".tmp", () => renameWhenFree(temporary, filePath));
  }
  if (main.state !== "unreadable" && (unfinished.state === "blank" || unfinished.state === "damaged")) {
    removeQuietly(temporary);
  }

  const previous = readVersion(backup, accepts);
  if (previous.state === "readable") {
    const record = completed(previous.record as T, main, complete);
    return serve(record, ".bak", () => writeJsonFileAtomic(filePath, record, { mode, skipBackup: true }));
  }
  if (previous.state === "damaged" || previous.state === "unreadable") {
    console.error(`[数据恢复] .bak 文件也损坏: ${backup}`);
  }
  return { record: null, main };
}

function completed<T>(backup: T, main: Version, complete: ReadOptions<T>["complete"]): T {
  if (!complete || main.state === "unreadable") return backup;
  try {
    return complete(backup, "text" in main ? main.text : "");
  } catch (error) {
    console.error("[数据恢复] 无法补全备份:", error);
    return backup;
  }
}

function rebuildFrom<T>(main: Version, { rebuild }: ReadOptions<T> = {}): T | null {
  return ("text" in main && rebuild?.(main.text)) || null;
}

/** Parse errors are not passed on: their messages quote the text, and a private store must not end up in a log. */
function readVersion(path: string, accepts: (value: unknown) => boolean): Version {
  let text: string;
  try {
    text = retryWhileBusy(() => readFileSync(path, "utf8"));
  } catch (error) {
    return fsErrorCode(error) === "ENOENT" ? { state: "missing" } : { state: "unreadable", error };
  }
  if (text.trim() === "") return { state: "blank", text };
  try {
    const record: unknown = JSON.parse(text);
    return accepts(record) ? { state: "readable", record } : { state: "damaged", text };
  } catch {
    return { state: "damaged", text };
  }
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // The next write replaces it.
  }
}
