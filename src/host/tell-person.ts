// Prints what people at the terminal should read. All other output may only go to the log file.
import { writeSync } from "node:fs";

export function tellPerson(...lines: string[]): void {
  try {
    writeSync(1, `${lines.join("\n")}\n`);
  } catch {
    // The terminal was closed.
  }
}
