// Finds what a run's commands have saved outside of its folders, for instance on the desktop. No watcher reports it.
import { readdir, realpath, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, isAbsolute, join, resolve } from "node:path";
import type { ChangedFile } from "@velmora/shared/types/agent-message.ts";
import { isNetworkPath } from "@velmora/shared/utils/path-compare.ts";
import { awayDisks } from "../storage/away-disks.ts";
import { isPathWithinRoot } from "../storage/real-path.ts";

/**
 * A path in a command, in quotation marks or up to the next blank. It begins a word: in the middle of one stand web
 * addresses, relative paths and the tags of a page that the command writes.
 */
const PATHS =
  /(["'])((?:~|\$HOME|\$\{HOME\}|[A-Za-z]:)?[\\/][^"'\n]*)\1|(?<![^\s"'`=>|;&(])(?:~|\$HOME|\$\{HOME\}|[A-Za-z]:)?\/[^\s"'`;|&<>()]*/g;
/** The latest ones count, since results are mostly saved at the end. */
const MOST_PATHS = 300;

interface RunWork {
  startedAt: number;
  /** The folders that are watched. */
  folders: readonly string[];
  commands: readonly string[];
  reply: string;
}

/**
 * Returns the files that the reply names, if they have changed since the run's start and lie in a folder that a command
 * names. Somebody else may have changed them, so they are marked as shared.
 */
export async function findOutsideFiles({ startedAt, folders, commands, reply }: RunWork): Promise<ChangedFile[]> {
  const paths = commands.flatMap((command) =>
    Array.from(command.matchAll(PATHS), ([path, , quoted]) => expandHome(quoted ?? path)),
  );
  const latest = [...new Set(paths.toReversed())].slice(0, MOST_PATHS).reverse();
  await awayDisks.ask([...folders, ...latest.filter((path) => !isNetworkPath(path))]);
  const watched = await Promise.all(folders.map(withoutLinks));
  const named = new Set<string>();
  for (const path of latest) {
    const folder = await nearestFolder(path);
    if (folder && !watched.some((root) => isPathWithinRoot(folder, root))) named.add(folder);
  }
  const files: ChangedFile[] = [];
  for (const folder of named) {
    for (const name of await readdir(folder).catch(() => [])) {
      if (!reply.includes(name)) continue;
      const path = join(folder, name);
      const info = await stat(path).catch(() => undefined);
      if (!info?.isFile() || info.mtimeMs < startedAt) continue;
      files.push({ path, updatedAt: Math.round(info.mtimeMs), isShared: true });
    }
  }
  return files;
}

function expandHome(path: string): string {
  const full = path.replace(/^(?:~|\$HOME|\$\{HOME\})(?=[\\/])/, () => homedir());
  // The shell on Windows writes "/c/Users" for "C:\Users".
  return process.platform === "win32" ? full.replace(/^\/([A-Za-z])(?=\/)/, "$1:") : full;
}

/** The folder itself, or the one that holds the file. */
async function nearestFolder(path: string): Promise<string | undefined> {
  if (!isAbsolute(path) || isNetworkPath(path)) return undefined;
  for (const place of [resolve(path), dirname(resolve(path))]) {
    if ((await stat(place).catch(() => undefined))?.isDirectory()) return withoutLinks(place);
  }
  return undefined;
}

/** Other computers aren't asked, since one that doesn't answer would hold up the end of the run. */
const withoutLinks = async (path: string) => (isNetworkPath(path) ? path : realpath(path).catch(() => path));
