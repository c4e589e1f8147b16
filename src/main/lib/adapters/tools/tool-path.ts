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

/** Looks at no disk, so the blanks stay as they were written. */
export function resolveToolPath(path: string, cwd: string, platform = process.platform): string {
  let plain = path.replace(/^@/, "");
  if (platform === "win32") plain = plain.replace(SHELL_DRIVE, "$1:\\");
  if (/^~(?:[/\\]|$)/.test(plain)) return join(homedir(), plain.slice(1));
  return plain.startsWith("file://") ? fileURLToPath(plain) : resolve(cwd, plain);
}

/** A name counts as it was written, unless there is only one with usual blanks. */
export function findWithBlanks(path: string): string {
  const parent = dirname(path);
  if (path.search(OTHER_BLANKS) < 0 || parent === path || existsSync(path)) return path;
  const folder = findWithBlanks(parent);
  const written = join(folder, basename(path));
  const usual = join(folder, basename(path).replace(OTHER_BLANKS, " "));
  return !existsSync(written) && existsSync(usual) ? usual : written;
}

/** The agent loop takes all blanks in a path for usual ones, and would use another file. In an address it leaves them. */
export function keepingBlanks(tool: LoopTool, cwd: string): LoopTool {
  return {
    ...tool,
    async execute(id, input, ...rest) {
      const { path } = input as { path?: unknown };
      if (typeof path !== "string" || path.search(OTHER_BLANKS) < 0) return tool.execute(id, input, ...rest);
      const address = pathToFileURL(findWithBlanks(resolveToolPath(path, cwd))).href;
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
