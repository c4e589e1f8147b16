// Archives made and read by programs that we didn't write, and folders described as tables.
import { execFileSync, spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";

/** The program, and the package of Debian that brings it. */
export const ARCHIVE_PROGRAMS = { zip: "zip", unzip: "unzip", python3: "python3" };

const lacksProgram = (program: string) => spawnSync(program, ["-h"]).error !== undefined;

/** Why tests that need them are skipped; nothing when all are there. */
export function whyNoArchivePrograms(): string | undefined {
  const missing = Object.keys(ARCHIVE_PROGRAMS).filter(lacksProgram);
  return missing.length > 0
    ? `Archives are proven against ${missing.join(" and ")}, which this machine lacks.`
    : undefined;
}

/** By their names below a folder. What is no text is written as JSON. */
export type Files = Record<string, unknown>;

const textOf = (content: unknown) => (typeof content === "string" ? content : JSON.stringify(content));

export function writeFiles(folder: string, files: Files): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), textOf(content));
  }
}

export function readFiles(folder: string): Record<string, string> {
  const paths = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));
  return Object.fromEntries(paths.sort().map((path) => [relative(folder, path), readFileSync(path, "utf8")]));
}

const python = (script: string, args: string[], input?: string) =>
  execFileSync("python3", ["-W", "ignore", "-c", `import json, sys, zipfile\n${script}`, ...args], {
    input,
    encoding: "utf8",
    maxBuffer: 2 ** 28,
  });

/** A list may hold a name twice. Empty files are stored: deflated, they would have two bytes. */
export function packWithPython(archive: string, files: Files | [string, string][], method = "ZIP_DEFLATED"): string {
  const entries = (Array.isArray(files) ? files : Object.entries(files)).map(([name, content]) => [
    name,
    textOf(content),
  ]);
  const script = `with zipfile.ZipFile(sys.argv[1], "w") as z:
  for name, text in json.load(sys.stdin.buffer): z.writestr(name, text, zipfile.${method} if text else 0)`;
  python(script, [archive], JSON.stringify(entries));
  return archive;
}

/** The entries in their order. */
export function readWithPython(archive: string): Record<string, string> {
  const script = `z = zipfile.ZipFile(sys.argv[1])
print(json.dumps({name: z.read(name).decode("utf8", "replace") for name in z.namelist()}))`;
  return JSON.parse(python(script, [archive]));
}

/** Throws unless both `unzip` and Python find it sound. */
export function assertOthersAccept(archive: string): void {
  execFileSync("unzip", ["-tqq", archive]);
  python("sys.exit(zipfile.ZipFile(sys.argv[1]).testzip())", [archive]);
}
