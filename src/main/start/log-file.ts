// Keeps what the program prints. The terminal shows it only to those who ask for it: for others, `tellPerson` has the few
// lines that help.
import { closeSync, fstatSync, mkdirSync, openSync, writeSync } from "node:fs";
import { join } from "node:path";
import { renameWhenFree } from "../../host/busy-files.ts";

const MAX_BYTES = 5 * 1024 * 1024;

/** Returns the file. In a tray the program runs for weeks, so a full one is moved aside at once. */
export function writeOutputToFile(
  folder: string,
  { alsoPrint, maxBytes = MAX_BYTES }: { alsoPrint: boolean; maxBytes?: number },
): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, "velmora.log");
  const open = () => openSync(path, "a", 0o600);
  /** Undefined while it can't be opened: its old number may mean another file by then. */
  let file: number | undefined = open();
  /** When it can't be moved, the next attempt waits until it has grown as much again. */
  let limit = maxBytes;

  function write(text: string): void {
    if (file !== undefined && fstatSync(file).size > limit) {
      limit += maxBytes;
      // Windows renames no open file.
      closeSync(file);
      file = undefined;
      try {
        renameWhenFree(path, join(folder, "velmora.old.log"));
        limit = maxBytes;
      } catch {
        // Then it goes on growing.
      }
    }
    file ??= open();
    writeSync(file, text);
  }

  for (const stream of [process.stdout, process.stderr]) {
    const print = stream.write.bind(stream) as (...args: unknown[]) => boolean;
    stream.write = (text: string | Uint8Array, ...rest: unknown[]) => {
      try {
        write(`${new Date().toISOString()} ${text}`);
      } catch {
        // A full disk must not stop the program.
      }
      if (alsoPrint) return print(text, ...rest);
      const written = rest.at(-1);
      if (typeof written === "function") process.nextTick(written);
      return true;
    };
    // The terminal is gone, or the disk full. Telling of it would fail the same way, without end.
    stream.on("error", () => {});
  }
  return path;
}
