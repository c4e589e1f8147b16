// Finds the file that the agent loop's tools use for a path from the model.
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";

const UNICODE_SPACES = /[\u00A0\u2000-\u200A\u202F\u205F\u3000]/g;
/** "C:\" in the spelling of shells on Windows. */
const SHELL_DRIVE = /^\/(?:mnt\/|cygdrive\/)?([a-z])(?:\/|$)/i;

export function resolveToolPath(path: string, cwd: string, platform = process.platform): string {
  let plain = path.replace(UNICODE_SPACES, " ").replace(/^@/, "");
  if (platform === "win32") plain = plain.replace(SHELL_DRIVE, "$1:\\");
  if (/^~(?:[/\\]|$)/.test(plain)) return join(homedir(), plain.slice(1));
  return plain.startsWith("file://") ? fileURLToPath(plain) : resolve(cwd, plain);
}
