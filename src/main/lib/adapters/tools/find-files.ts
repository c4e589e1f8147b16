// What the agent's "find" finds: files and folders that match a pattern, without those that ignore files leave out.
import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { isAbsolute, join, posix } from "node:path";
import { FOUND_ALIKE } from "@velmora/shared/utils/tool-results.ts";
import { rgPath } from "@vscode/ripgrep";
import type { LoopTool } from "../../agent-loop/agent-loop.ts";
import { meantGlob } from "./meant-search.ts";

const NOTHING = "No files found matching pattern";

/** Also finds similar names if there is none that fits. */
export function findingAlike(tool: LoopTool): LoopTool {
  return {
    ...tool,
    async execute(id, input, ...rest) {
      const exact = await tool.execute(id, input, ...rest);
      const textOf = ({ content: [first] }: typeof exact) => (first?.type === "text" ? first.text : "");
      const search = input as { pattern: string };
      const pattern = textOf(exact) === NOTHING && meantGlob(withSlashes(search.pattern));
      // What was guessed may be no pattern.
      const alike = pattern && (await tool.execute(id, { ...search, pattern }, ...rest).catch(() => undefined));
      if (!alike || textOf(alike) === NOTHING) return exact;
      return { ...alike, content: [{ type: "text", text: `${textOf(alike)}\n\n${FOUND_ALIKE}` }] };
    },
  };
}

/**
 * Returns folders with a separator at their end. If the search program is given a pattern, it ignores the ignore files.
 * So it also lists all files without a pattern, and only those in both lists count.
 */
export async function findFiles(
  pattern: string,
  searched: string,
  { ignore, limit }: { ignore: string[]; limit: number },
): Promise<string[]> {
  const { folder, wanted } = splitPattern(withSlashes(pattern), searched);
  if (!existsSync(folder)) return [];
  const ignoresCase = wanted === wanted.toLowerCase();
  const [matches, visible] = await Promise.all([
    listFiles(folder, [ignoresCase ? "--iglob" : "--glob", wanted]),
    listFiles(
      folder,
      ignore.flatMap((hidden) => ["--glob", `!${hidden}`]),
    ),
  ]);
  const kept = new Set(visible);
  const name = wanted.replace(/\/$/, "");
  const anchored = name.includes("/") ? name.replace(/^\//, "") : `**/${name}`;
  const folders = (await listFolders(folder, visible)).filter((path) =>
    posix.matchesGlob(ignoresCase ? path.toLowerCase() : path, anchored),
  );
  return [...matches.filter((file) => kept.has(file)), ...folders.map((path) => `${path}/`)]
    .sort()
    .slice(0, limit)
    .map((path) => join(folder, path));
}

/** Splits off the folder of an absolute pattern: all that comes before its first wildcard. */
function splitPattern(pattern: string, searched: string): { folder: string; wanted: string } {
  if (!isAbsolute(pattern)) return { folder: searched, wanted: pattern.replace(/^(?:\.\/)+/, "") };
  const known = `${withSlashes(searched)}/`;
  // The folder's name itself may contain brackets, which aren't wildcards.
  const start = pattern.startsWith(known) ? known.length : 0;
  const wildcard = start + pattern.slice(start).search(/[*?[{]|\/?$/);
  const cut = pattern.lastIndexOf("/", wildcard - 1);
  return { folder: pattern.slice(0, cut + 1), wanted: pattern.slice(cut) };
}

/** The folders that contain these files, and the empty folders inside them. */
async function listFolders(root: string, files: readonly string[]): Promise<string[]> {
  const folders = new Set(["."]);
  for (const file of files) {
    for (let folder = posix.dirname(file); !folders.has(folder); folder = posix.dirname(folder)) folders.add(folder);
  }
  const read = (folder: string) => readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
  await Promise.all(
    [...folders].map(async (folder) => {
      for (const entry of await read(folder)) {
        const path = posix.join(folder, entry.name);
        if (entry.isDirectory() && !folders.has(path) && (await read(path)).length === 0) folders.add(path);
      }
    }),
  );
  folders.delete(".");
  return [...folders];
}

function listFiles(folder: string, globs: string[]): Promise<string[]> {
  const args = ["--files", "--hidden", "--no-require-git", "--path-separator=/", ...globs];
  return new Promise((resolve, reject) => {
    execFile(rgPath, args, { cwd: folder, maxBuffer: 2 ** 30, windowsHide: true }, (error, output, problems) => {
      // 1: nothing matches. 2 with output: some folders could not be read.
      if (error && error.code !== 1 && !output) reject(new Error(problems.trim() || error.message));
      else resolve(output.split(/\r?\n/).filter(Boolean));
    });
  });
}

export function withSlashes(path: string): string {
  return process.platform === "win32" ? path.replaceAll("\\", "/") : path;
}
