// The file of a durable record: one SQLite database that one process at a time owns. The lock ends with the process.
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as sleep } from "node:timers/promises";
import { renameSoon } from "../../../../host/busy-files.ts";

const FORMAT_VERSION = 1;
const OPEN_WAIT_MS = 10_000;
const OPEN_RETRY_MS = 25;

const SCHEMA = `
CREATE TABLE run (one INTEGER PRIMARY KEY CHECK (one = 1), input TEXT, status TEXT, error TEXT,
  prompt_placed INTEGER NOT NULL DEFAULT 0, session_id TEXT, session_file TEXT, leaf_id TEXT);
CREATE TABLE session_line (n INTEGER PRIMARY KEY, line TEXT NOT NULL);
CREATE TABLE queued_input (n INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, value TEXT NOT NULL);
CREATE TABLE placed_prompt (entry_id TEXT NOT NULL, uuid TEXT NOT NULL);
CREATE TABLE receipt (n INTEGER PRIMARY KEY, entry_id TEXT NOT NULL, message TEXT NOT NULL);
CREATE TABLE tool_call (ledger_id TEXT PRIMARY KEY, parent TEXT, name TEXT NOT NULL, args TEXT, status TEXT NOT NULL,
  receipt TEXT);
INSERT INTO run (one) VALUES (1);
PRAGMA user_version = ${FORMAT_VERSION};`;

export interface OpenRecordOptions {
  /** How long to wait if another process still owns the record. */
  waitMs?: number;
}

/**
 * Opens the record. A damaged one is renamed and a new one begun, since the conversation itself is in the session's
 * file. Fails if the record is in use, or was written by a newer version.
 */
export async function openRecordFile(
  folder: string,
  { waitMs = OPEN_WAIT_MS }: OpenRecordOptions = {},
): Promise<DatabaseSync> {
  await mkdir(folder, { recursive: true });
  const file = join(folder, "run.sqlite");
  const deadline = Date.now() + waitMs;
  for (;;) {
    try {
      return openDatabase(file);
    } catch (error) {
      if (isDamage(error)) await setAside(file);
      else if (!isRecordInUse(error) || Date.now() >= deadline) throw error;
      else await sleep(OPEN_RETRY_MS);
    }
  }
}

function openDatabase(file: string): DatabaseSync {
  const database = new DatabaseSync(file, { timeout: 0 });
  try {
    database.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;");
    // Takes the file's lock, which is kept until the record is closed or the process ends.
    database.exec("BEGIN IMMEDIATE");
    const version = Number(database.prepare("PRAGMA user_version").get()?.user_version);
    if (version > FORMAT_VERSION) throw new Error("这项工作的记录来自更新的版本，请先升级应用。");
    if (version === 0) database.exec(SCHEMA);
    database.exec("COMMIT");
    const check = database.prepare("PRAGMA quick_check(1)").get();
    if (check?.quick_check !== "ok") throw Object.assign(new Error(String(check?.quick_check)), { errcode: CORRUPT });
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

/** Renames the damaged files, so that they can still be examined. */
async function setAside(file: string): Promise<void> {
  const aside = `${file}.corrupt-${Date.now()}`;
  console.warn(`[Pi SDK] 任务记录已损坏，另存为 ${aside}`);
  await renameSoon(file, aside);
  await renameSoon(`${file}-wal`, `${aside}-wal`).catch(ignoreMissing);
}

function ignoreMissing(error: NodeJS.ErrnoException): void {
  if (error.code !== "ENOENT") throw error;
}

// Result codes of SQLite; the higher bits only refine them.
const BUSY = 5;
const LOCKED = 6;
const CORRUPT = 11;
const NOT_A_DATABASE = 26;

function resultCode(error: unknown): number {
  return Number((error as { errcode?: number }).errcode) & 0xff;
}

/** True for the failure of `open` when another process, or a newer run, owns the record. */
export function isRecordInUse(error: unknown): boolean {
  return [BUSY, LOCKED].includes(resultCode(error));
}

function isDamage(error: unknown): boolean {
  return [CORRUPT, NOT_A_DATABASE].includes(resultCode(error));
}
