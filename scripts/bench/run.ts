// `npm run bench`, or `npm run bench NAME…` for some of them. Every other file of this folder is one measurement: its
// default export measures and returns lines to print, each a name and a value with its unit.
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";

export type Measurement = () => Promise<Record<string, string>>;

const chosen = process.argv.slice(2);
const files = (await readdir(import.meta.dirname)).filter((file) => file !== basename(import.meta.filename)).sort();

for (const file of files) {
  const name = basename(file, ".ts").replace(/\.page$/, "");
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  const { default: measure }: { default: Measurement } = await import(join(import.meta.dirname, file));
  console.log(`\n${name}`);
  for (const [what, value] of Object.entries(await measure())) console.log(`  ${what.padEnd(50)} ${value}`);
}
// What a measurement has left open would keep the process waiting.
process.exit();
