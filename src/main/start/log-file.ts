// Keeps what the program prints, for the time when nobody looks at a terminal.
import { mkdirSync, openSync, renameSync, statSync, writeSync } from "node:fs";
import { join } from "node:path";

const MAX_BYTES = 5 * 1024 * 1024;

export function copyOutputToFile(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, "velmora.log");
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  if (size > MAX_BYTES) renameSync(path, join(folder, "velmora.old.log"));
  const file = openSync(path, "a", 0o600);

  for (const stream of [process.stdout, process.stderr]) {
    const print = stream.write.bind(stream) as (...args: unknown[]) => boolean;
    stream.write = (text: string | Uint8Array, ...rest: unknown[]) => {
      // The key by which a browser may open the program is for the terminal only.
      const kept = String(text).replace(/([?&]key=)\w+/g, "$1…");
      try {
        writeSync(file, `${new Date().toISOString()} ${kept}`);
      } catch {
        // A full disk must not stop the program from printing.
      }
      return print(text, ...rest);
    };
    // The terminal is gone, or the disk full. Telling of it would fail the same way, without end.
    stream.on("error", () => {});
  }
}
