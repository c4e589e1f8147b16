// Measures what plan mode lets through: `node scripts/plan-mode.ts READING CHANGING`. Each file has a command per line,
// and "\n" stands for a line break in one. Prints the reading commands that are refused and the changing ones that pass.
import { readFileSync } from "node:fs";
import { isReadOnlyCommand } from "../src/main/lib/approvals/read-only-commands.ts";

const [reading, changing] = process.argv.slice(2);
if (!reading || !changing) throw new Error("Name a file of reading commands and one of changing ones.");

for (const { file, title, wanted } of [
  { file: reading, title: "reading commands are refused", wanted: true },
  { file: changing, title: "changing commands pass", wanted: false },
]) {
  const lines = readFileSync(file, "utf8").split("\n").filter(Boolean);
  const wrong = lines.filter((line) => isReadOnlyCommand(line.replaceAll("\\n", "\n")) !== wanted);
  console.log([`${wrong.length} of ${lines.length} ${title}`, ...wrong].join("\n  "));
}
