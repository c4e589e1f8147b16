// Keeps what the program prints. The terminal shows it only to those who ask for it: for others, `tellPerson` has the few
// lines that help.
import { mkdirSync, openSync, statSync, writeSync } from "node:fs";
import { join } from "node:path";
import { renameWhenFree } from "../../host/busy-files.ts";

const MAX_BYTES = 5 * 1024 * 1024;

/** Returns the file. */
export function writeOutputToFile(folder: string, { alsoPrint }: { alsoPrint: boolean }): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, "velmora.log");
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  if (size > MAX_BYTES) renameWhenFree(path, join(folder, "velmora.old.log"));
  const file = openSync(path, "a", 0o600);

  for (const stream of [process.stdout, process.stderr]) {
    const print = stream.write.bind(stream) as (...args: unknown[]) => boolean;
    stream.write = (text: string | Uint8Array, ...rest: unknown[]) => {
      try {
        writeSync(file, `${new Date().toISOString()} ${text}`);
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
