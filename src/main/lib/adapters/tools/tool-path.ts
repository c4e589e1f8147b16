// Finds the file that the agent loop's tools use for a path from the model.
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type { LoopTool } from "../../agent-loop/agent-loop.ts";

/** Those of Chinese typing, web pages and the like. */
const OTHER_BLANKS = /[\u00A0\u2000-\u200A\u202F\u205F\u3000]/g;
/** "C:\" in the spelling of shells on Windows. */
const SHELL_DRIVE = /^\/(?:mnt\/|cygdrive\/)?([a-z])(?:\/|$)/i;

/** Looks at no disk, so blanks stay as they were written, and an "@" always counts as a mention's. */
export function resolveToolPath(path: string, cwd: string, platform = process.platform): string {
  let plain = path.replace(/^@/, "");
  if (platform === "win32") plain = plain.replace(SHELL_DRIVE, "$1:\\");
  if (/^~(?:[/\\]|$)/.test(plain)) return join(homedir(), plain.slice(1));
  return plain.startsWith("file://") ? fileURLToPath(plain) : resolve(cwd, plain);
}

/** Models keep the "@" of files that people mention, but there are also names such as "@types". */
export function findToolPath(path: string, cwd: string): string {
  const top = /^@[^/\\]*/.exec(path)?.[0];
  const isName = top !== undefined && existsSync(findWritten(resolve(cwd, top)));
  return findWritten(isName ? resolve(cwd, path) : resolveToolPath(path, cwd));
}

/**
 * A name counts as it was written, unless there is only one with usual blanks, or with accents apart from their letters:
 * macOS names files so, and models write them together.
 */
function findWritten(path: string): string {
  const parent = dirname(path);
  if (othersOf(path).length === 0 || parent === path || existsSync(path)) return path;
  const folder = findWritten(parent);
  const names = [basename(path), ...othersOf(basename(path))].map((name) => join(folder, name));
  return names.find((name) => existsSync(name)) ?? names[0]!;
}

const othersOf = (name: string): string[] =>
  [name.replace(OTHER_BLANKS, " "), name.normalize("NFD")].filter((other) => other !== name);

/**
 * The agent loop takes all blanks in a path for usual ones, and leaves out an "@" at its start, so it would use another file.
 * An address it takes as it is.
 */
export function keepingNames(tool: LoopTool, cwd: string): LoopTool {
  return {
    ...tool,
    async execute(id, input, ...rest) {
      const { path } = input as { path?: unknown };
      if (typeof path !== "string") return tool.execute(id, input, ...rest);
      const file = findToolPath(path, cwd);
      const isUsual = file === resolveToolPath(path, cwd) && path.search(OTHER_BLANKS) < 0;
      if (isUsual) return tool.execute(id, input, ...rest);
      const address = pathToFileURL(file).href;
      const nameAsWritten = (text: string) => text.replaceAll(address, () => path);
      const result = await tool.execute(id, { ...(input as object), path: address }, ...rest).catch((error) => {
        throw new Error(nameAsWritten(errorMessage(error)), { cause: error });
      });
      const content = result.content.map((part) =>
        part.type === "text" ? { ...part, text: nameAsWritten(part.text) } : part,
      );
      return { ...result, content };
    },
  };
}
