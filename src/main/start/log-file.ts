// Writes the program's output to a file. The terminal only shows it on request. For the few lines that everybody should
// see, there is `tellPerson`.
import { closeSync, fstatSync, mkdirSync, openSync, writeSync } from "node:fs";
import { join } from "node:path";
import { renameWhenFree } from "../../host/busy-files.ts";

const MAX_BYTES = 5 * 1024 * 1024;

/** Returns the file's path. When the file is full, it is renamed at once, since the program may run for weeks. */
export function writeOutputToFile(
  folder: string,
  { alsoPrint, maxBytes = MAX_BYTES }: { alsoPrint: boolean; maxBytes?: number },
): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, "velmora.log");
  const open = () => openSync(path, "a", 0o600);
  /** Undefined if the file can't be opened. An old descriptor must not be used, since it may belong to another file. */
  let file: number | undefined = open();
  /** Increased if the file can't be renamed, so that the next attempt is made later. */
  let limit = maxBytes;

  function write(text: string): void {
    if (file !== undefined && fstatSync(file).size > limit) {
      limit += maxBytes;
      // Closed first, because Windows can't rename an open file.
      closeSync(file);
      file = undefined;
      try {
        renameWhenFree(path, join(folder, "velmora.old.log"));
        limit = maxBytes;
      } catch {
        // If this fails, the file just gets longer.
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
        // Ignored, since a full disk must not stop the program.
      }
      if (alsoPrint) return print(text, ...rest);
      const written = rest.at(-1);
      if (typeof written === "function") process.nextTick(written);
      return true;
    };
    // The terminal was closed, or the disk is full. Logging this error would cause the same error again.
    stream.on("error", () => {});
  }
  return path;
}
