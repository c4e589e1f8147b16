// Writes and reads files that must survive a crash. A record is written to a temporary file, which is then renamed. The
// version before it stays as a backup. If the main file is damaged, it is restored from one of these.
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
  /** The file's permissions, for private data. */
  mode?: number;
  skipBackup?: boolean;
  /** Waits until the data is really on the disk. */
  flush?: boolean;
  /** For callers that can build the same text faster. */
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
      // Without a new backup, the older one stays, and the record is written all the same.
    }
  }
  writeFileSync(temporary, textOf(data), { encoding: "utf8", mode, flush });
  renameWhenFree(temporary, filePath);
  restrictFileMode(filePath, mode);
}

/** A link to the file, which keeps the old content when the file is replaced. This is much faster than a copy. */
function keepAsBackup(filePath: string, backup: string): void {
  const linked = `${backup}.new`;
  try {
    rmSync(linked, { force: true });
    linkSync(filePath, linked);
    renameWhenFree(linked, backup, 1);
  } catch {
    // Not all file systems have links.
    copyFileSync(filePath, backup);
  }
}

/** For other texts. Keeps no backup. */
export function writeTextFileAtomic(filePath: string, content: string): void {
  const temporary = `${filePath}.tmp`;
  writeFileSync(temporary, content, "utf8");
  renameWhenFree(temporary, filePath);
}

interface ReadOptions<T = unknown> {
  /** The file's permissions, for private data. */
  mode?: number;
  /** If it returns false, the file counts as damaged. */
  accepts?(value: unknown): boolean;
  /** Called if there is no usable backup. Finds the record elsewhere, or in the damaged text. */
  rebuild?(damaged: string): T | null;
  /** Called if a backup is used, which may lack the last change. Adds what can be found in the same way. */
  complete?(record: T, damaged: string): T;
}

/**
 * The stored record, or null if there is no readable version. All callers get the same object, so it must not be
 * changed: for that, use `readJsonFileForUpdate`.
 */
export function readJsonFileSafe<T = unknown>(filePath: string, options?: ReadOptions<T>): T | null {
  const accepts = options?.accepts;
  const stamp = stampOf(filePath);
  const kept = stamp && keptRecords.get(filePath);
  if (kept && kept.stamp === stamp && kept.accepts === accepts) return kept.record as T;
  const { record, main } = recover(filePath, options);
  // Not kept if the file was just restored, since it has changed then.
  if (stamp && main.state === "readable" && stamp === stampOf(filePath)) {
    keptRecords.set(filePath, { stamp, accepts, record });
  } else keptRecords.delete(filePath);
  return (record as T | null) ?? rebuildFrom(main, options);
}

/**
 * The records that were read last, since nearly every step of a run needs the same few files. They are read again when
 * the file has changed.
 */
const keptRecords = new Map<string, { stamp: string; accepts: ReadOptions["accepts"]; record: unknown }>();
const MAX_KEPT_BYTES = 1_000_000;
/** Two changes within this time may have the same stamp. */
const ONE_MOMENT_MS = 100;

/** A string that changes whenever the file does. Undefined if there is no file, or if it has changed just now. */
function stampOf(filePath: string): string | undefined {
  const status = statSync(filePath, { throwIfNoEntry: false });
  if (!status || status.size > MAX_KEPT_BYTES) return undefined;
  const { ino, size, mtimeMs, ctimeMs } = status;
  return Date.now() - Math.max(mtimeMs, ctimeMs) > ONE_MOMENT_MS ? `${ino} ${size} ${mtimeMs} ${ctimeMs}` : undefined;
}

/** The same, but throws if the file exists and has no readable version. Null then means that there is no file. */
export function readJsonFileOrFail<T = unknown>(filePath: string, options?: ReadOptions<T>): T | null {
  const { record, main } = recover(filePath, options);
  if (record === null && main.state === "unreadable") throw main.error;
  const found = (record as T | null) ?? rebuildFrom(main, options);
  if (found === null && main.state === "damaged") throw new Error(`文件已损坏: ${filePath}`);
  return found;
}

/**
 * The stored record, to be changed and written back. Null if there is none. A damaged file without a usable backup is
 * renamed. Throws if the file can't be read or restored, since the next write would destroy it.
 */
export function readJsonFileForUpdate<T = unknown>(filePath: string, options: ReadOptions<T> = {}): T | null {
  const { record, main } = recover(filePath, options);
  if (main.state === "unreadable") throw main.error;
  if (record !== null || main.state === "missing") return record as T | null;
  // Renamed even if it is empty, since it shows that records are missing.
  const aside = asidePath(filePath);
  const rebuilt = rebuildFrom(main, options);
  if (rebuilt === null) {
    renameWhenFree(filePath, aside);
  } else {
    // The damaged file stays until the new one is complete. If there were no file at all, the next start would begin
    // without any records.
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

/** Whether the file is damaged, so that its backup would be used, which may lack the last change. */
export function isJsonFileDamaged(filePath: string, accepts: (value: unknown) => boolean): boolean {
  const { state } = readVersion(filePath, accepts);
  return state === "damaged" || state === "blank";
}

/** The copy that was made when the file was found to be damaged. It may contain records that have been lost. */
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

/** The first version that can be read, and the state of the main file after that. */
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
    // The file isn't restored, since it may be intact and newer than its backup.
    if (main.state === "unreadable") return { record, main };
    // Kept, because the backup may lack the last change, which is only in the damaged file.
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

/** The parser's errors aren't passed on, because they quote the text, which may be private and must not be logged. */
function readVersion(path: string, accepts: (value: unknown) => boolean): Version {
  let text: string;
  try {
    text = retryWhileBusy(() => readFileSync(path, "utf8"));
  } catch (error) {
    return fsErrorCode(error) === "ENOENT" ? { state: "missing" } : { state: "unreadable", error };
  }
  if (text.trim() === "") return { state: "blank", text };
  try {
    // Editors on Windows put a byte-order mark before a file that a person has corrected.
    const record: unknown = JSON.parse(text.replace(/^\uFEFF/, ""));
    return accepts(record) ? { state: "readable", record } : { state: "damaged", text };
  } catch {
    return { state: "damaged", text };
  }
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // Ignored: the next write replaces the file.
  }
}
