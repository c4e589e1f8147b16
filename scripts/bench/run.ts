// `npm run bench`, or `npm run bench NAME…` for some of them. Every other file of this folder is one measurement: its
// default export measures and returns lines to print. What has a goal stands in a table at the end. It never fails: whoever
// reads the figures judges them.
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { format, styleText } from "node:util";
import type { Figure, Measurement } from "./parts/figures.ts";

const chosen = process.argv.slice(2);
const files = (await readdir(import.meta.dirname)).filter(
  (file) => file.endsWith(".ts") && file !== basename(import.meta.filename),
);
const goals: [name: string, figure: Figure][] = [];

const print = console.log;
/** The log of the measured code. It is only printed if the measurement fails. */
let logged: string[] = [];
for (const method of ["debug", "log", "info", "warn", "error"] as const) {
  console[method] = (...args: unknown[]) => void logged.push(format(...args));
}

for (const file of files.sort()) {
  const name = basename(file, ".ts").replace(/\.page$/, "");
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  const { default: measure }: { default: Measurement } = await import(join(import.meta.dirname, file));
  print(`\n${name}`);
  logged = [];
  const results = await measure().catch((error) => {
    print(logged.join("\n"));
    throw error;
  });
  for (const [what, figure] of Object.entries(results)) {
    if (typeof figure !== "string") goals.push([what, figure]);
    printLine(what, typeof figure === "string" ? figure : show(figure.value, figure));
  }
}

if (goals.length > 0) print("\nFigures with a goal");
for (const [what, figure] of goals) {
  const { value, goal } = figure;
  const line = `${show(value, figure).padEnd(14)} at most ${show(goal, figure)}`;
  printLine(what, value <= goal ? line : styleText("yellow", line));
}
// What a measurement has left open would keep the process waiting.
process.exit();

function printLine(what: string, value: string): void {
  print(`  ${what.padEnd(64)} ${value}`);
}

function show(value: number, { unit }: Figure): string {
  return `${value.toFixed(unit === "times" ? 2 : 0)} ${unit}`;
}
