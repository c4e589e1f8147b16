// Stores the signatures that Gemini adds to tool calls and expects back with them. The program's own requests can't
// contain them, and a session may be continued at any time, even as a copy.
import type { Database } from "../database.ts";

const KEPT_MS = 90 * 24 * 60 * 60 * 1000;

export interface CallSignatures {
  find(callId: string): string | undefined;
  keep(callId: string, signature: string): void;
}

export function openCallSignatures(db: Database): CallSignatures {
  // Not a new version of the format, since older programs don't need this table.
  db.run(
    "CREATE TABLE IF NOT EXISTS call_signatures (call_id TEXT PRIMARY KEY, signature TEXT NOT NULL, at INTEGER NOT NULL) STRICT",
  );
  db.run("DELETE FROM call_signatures WHERE at < ?", Date.now() - KEPT_MS);
  return {
    find: (callId) =>
      db.row<{ signature: string }>("SELECT signature FROM call_signatures WHERE call_id = ?", callId)?.signature,
    keep: (callId, signature) =>
      void db.run("INSERT OR REPLACE INTO call_signatures VALUES (?, ?, ?)", callId, signature, Date.now()),
  };
}
