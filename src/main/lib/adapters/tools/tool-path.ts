// Which file the agent loop's own tools take for a path that the model gives them.
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";

const UNICODE_SPACES = /[\u00A0\u2000-\u200A\u202F\u205F\u3000]/g;
/** As the shells on Windows spell "C:\". */
const SHELL_DRIVE = /^\/(?:mnt\/|cygdrive\/)?([a-z])(?:\/|$)/i;

export function resolveToolPath(path: string, cwd: string, platform = process.platform): string {
  let plain = path.replace(UNICODE_SPACES, " ").replace(/^@/, "");
  if (platform === "win32") plain = plain.replace(SHELL_DRIVE, "$1:\\");
  if (/^~(?:[/\\]|$)/.test(plain)) return join(homedir(), plain.slice(1));
  return plain.startsWith("file://") ? fileURLToPath(plain) : resolve(cwd, plain);
}
