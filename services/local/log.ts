// The service's log: a file with one line per event, which only its owner can read.
import { closeSync, openSync, renameSync, statSync, writeSync } from "node:fs";

export interface Log {
  path: string;
  write(event: string, details?: Record<string, string | number>): void;
  close(): void;
}

const LARGEST_BYTES = 2 * 1024 * 1024;

export function openLog(path: string): Log {
  // Only checked at start, since the lines are short.
  if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) > LARGEST_BYTES) renameSync(path, `${path}.old`);
  const file = openSync(path, "a", 0o600);
  let open = true;
  return {
    path,
    write(event, details = {}) {
      // Connections may report their end after the service has stopped.
      if (!open) return;
      const fields = Object.entries(details).map(([name, value]) => ` ${name}=${value}`);
      try {
        writeSync(file, `${new Date().toISOString()} ${event}${fields.join("")}\n`);
      } catch {
        // On a full disk, the service goes on without its log.
      }
    },
    close() {
      open = false;
      closeSync(file);
    },
  };
}
