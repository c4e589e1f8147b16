// The service's log: one line an event, in a file that only its owner can read.
import { closeSync, openSync, renameSync, statSync, writeSync } from "node:fs";

export interface Log {
  path: string;
  write(event: string, details?: Record<string, string | number>): void;
  close(): void;
}

const LARGEST_BYTES = 2 * 1024 * 1024;

export function openLog(path: string): Log {
  // Once a start is enough: a line is short, and a request to a model writes one.
  if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) > LARGEST_BYTES) renameSync(path, `${path}.old`);
  const file = openSync(path, "a", 0o600);
  let open = true;
  return {
    path,
    write(event, details = {}) {
      // A connection may report its end after the service has closed.
      if (!open) return;
      const fields = Object.entries(details).map(([name, value]) => ` ${name}=${value}`);
      try {
        writeSync(file, `${new Date().toISOString()} ${event}${fields.join("")}\n`);
      } catch {
        // If the disk is full, the service goes on without its log.
      }
    },
    close() {
      open = false;
      closeSync(file);
    },
  };
}
