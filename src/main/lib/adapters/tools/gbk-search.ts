// Lets the agent's "grep" search files in the older Chinese character set GBK too. The search program reads all files
// as UTF-8, so it finds no Chinese word in them, although "read" shows their text.
import { isUtf8 } from "node:buffer";
import { execFile } from "node:child_process";
import { readFile, stat } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { rgPath } from "@vscode/ripgrep";
import type { LoopTool } from "../../agent-loop/agent-loop.ts";
import { resolveToolPath } from "./tool-path.ts";

interface Search {
  pattern: string;
  path?: string;
  glob?: string;
  ignoreCase?: boolean;
  literal?: boolean;
  limit?: number;
}

const NOTHING = "No matches found";
const DEFAULT_LIMIT = 100;
const LONGEST_LINE = 500;

/** Patterns of Latin letters need no second search, since they look the same in both character sets. */
export function searchingGbkToo(tool: LoopTool, cwd: string): LoopTool {
  return {
    ...tool,
    async execute(id, input, signal, ...rest) {
      const result = await tool.execute(id, input, signal, ...rest);
      const search = input as Search;
      if (!/\P{ASCII}/u.test(search.pattern)) return result;
      const found = await findInGbk(search, resolveToolPath(search.path ?? ".", cwd), signal);
      if (found.length === 0) return result;
      const text = result.content.flatMap((part) => (part.type === "text" && part.text !== NOTHING ? part.text : []));
      return { ...result, content: [{ type: "text", text: [...text, ...found].join("\n") }] };
    },
  };
}

/** Returns the matches as lines in the form that the tool uses. */
async function findInGbk(
  { pattern, glob, ignoreCase, literal, limit }: Search,
  place: string,
  signal?: AbortSignal,
): Promise<string[]> {
  const folder = (await stat(place)).isDirectory() ? place : dirname(place);
  const options = ["--no-config", "--hidden", "--null", "--line-number", "--with-filename", "--encoding=gb18030"];
  if (ignoreCase) options.push("--ignore-case");
  if (literal) options.push("--fixed-strings");
  if (glob) options.push("--glob", glob.replace(/^(!?)(?:\.\/)+/, "$1"));
  const output = await run([...options, "--", pattern, relative(folder, place) || "."], folder, signal);
  const inUtf8 = new Map<string, boolean>();
  const lines: string[] = [];
  for (const line of output.split("\n")) {
    const [, file, number, text = ""] = /^([^\0]+)\0(\d+):(.*?)\r?$/s.exec(line) ?? [];
    if (!file || lines.length >= (limit ?? DEFAULT_LIMIT)) continue;
    if (!inUtf8.has(file)) inUtf8.set(file, await isInUtf8(join(folder, file)));
    if (!inUtf8.get(file)) lines.push(`${file.replace(/^\.[/\\]/, "")}:${number}: ${text.slice(0, LONGEST_LINE)}`);
  }
  return lines;
}

/** True also for a file that is gone or too large: such a file must not make the whole search fail. */
function isInUtf8(file: string): Promise<boolean> {
  return readFile(file).then(isUtf8, () => true);
}

/** Errors are ignored, since the first search has already reported them. */
function run(args: string[], cwd: string, signal?: AbortSignal): Promise<string> {
  return new Promise((resolve) => {
    execFile(rgPath, args, { cwd, maxBuffer: 2 ** 26, windowsHide: true, signal }, (_error, output) => resolve(output));
  });
}
