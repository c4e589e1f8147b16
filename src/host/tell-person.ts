// What the person at the terminal is to read. Whatever else the program prints may go to its log file only.
import { writeSync } from "node:fs";

export function tellPerson(...lines: string[]): void {
  try {
    writeSync(1, `${lines.join("\n")}\n`);
  } catch {
    // The terminal is gone.
  }
}
