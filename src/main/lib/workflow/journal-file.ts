// Stores a run's journal as a log of its changes. To open it, they are applied to a journal in memory.
import { existsSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";
import { type JournalStore, type StoredEvent, WRITE_OPERATIONS } from "@velmora/dynamic-workflow/engine/journal.ts";
import { InMemoryJournalStore } from "@velmora/dynamic-workflow/engine/memory-journal.ts";

type Operations = Record<string, (...args: unknown[]) => unknown>;

const CREATE_TABLE =
  "CREATE TABLE IF NOT EXISTS operations (seq INTEGER PRIMARY KEY, method TEXT NOT NULL, args TEXT NOT NULL)";

export interface OpenJournal {
  journal: JournalStore;
  close(): void;
}

/**
 * If a row can't be written, `onWriteFailure` is called, once. The engine gets no error, since it is in the middle of
 * an operation. Nothing is written afterwards, so the file contains the run up to that point, as after a crash.
 */
export function openWorkflowJournal(path: string, onWriteFailure: (error: unknown) => void): OpenJournal {
  const database = new DatabaseSync(path);
  try {
    database.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; ${CREATE_TABLE}`);
    const journal = replay(database);
    const insert = database.prepare("INSERT INTO operations (method, args) VALUES (?, ?)");
    const operations = journal as unknown as Operations;
    let isBroken = false;
    for (const method of WRITE_OPERATIONS) {
      const apply = operations[method]!.bind(journal);
      operations[method] = (...args) => {
        const result = apply(...args);
        if (isBroken) return result;
        if (method === "appendEvent") args.push((result as StoredEvent).timeCreated);
        try {
          insert.run(method, JSON.stringify(args));
        } catch (error) {
          isBroken = true;
          onWriteFailure(error);
        }
        return result;
      };
    }
    return { journal, close: () => database.close() };
  } catch (error) {
    database.close();
    throw error;
  }
}

/** Reads the journal of a run that isn't in progress. */
export function readWorkflowJournal(path: string): JournalStore {
  if (!existsSync(path)) return new InMemoryJournalStore();
  using database = new DatabaseSync(path);
  // In this mode SQLite needs no shared memory, for which there would be no room on a full disk.
  database.exec("PRAGMA locking_mode = EXCLUSIVE");
  const hasTable = database.prepare("SELECT 1 FROM sqlite_master WHERE name = 'operations'").get();
  return hasTable ? replay(database) : new InMemoryJournalStore();
}

function replay(database: DatabaseSync): JournalStore {
  const journal = new InMemoryJournalStore();
  const rows = database.prepare("SELECT method, args FROM operations ORDER BY seq").all();
  for (const { method, args } of rows as { method: string; args: string }[]) {
    if (!WRITE_OPERATIONS.some((known) => known === method)) throw new Error("Unknown workflow journal operation");
    // JSON has no undefined in lists; it was written as null.
    const values = (JSON.parse(args) as unknown[]).map((value) => value ?? undefined);
    (journal as unknown as Operations)[method]!(...values);
  }
  return journal;
}
