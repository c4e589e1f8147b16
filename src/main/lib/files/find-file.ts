// Finds the file that a message, a tool's result or a list names. The name may be an absolute path, a path from the
// workspace's folder, a path at the workspace's former place, or just the file's name. Exact paths are always tried
// before any search.
import { isUtf8 } from "node:buffer";
import type { Dirent, Stats } from "node:fs";
import { readdir, readFile, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, normalize, resolve } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { ResolvedTextFile } from "@velmora/shared/types/files.ts";
import { isPathWithinRoot } from "../storage/real-path.ts";
import { decodeText, isBinary } from "./plain-text.ts";

const MAX_SHOWN_BYTES = 50 * 1024 * 1024;
/** How long a program may need to write a text. */
const WRITING_MS = 30;
/** On a busy computer, a text may come this long after the old one was removed. */
const LONGEST_EMPTY_MS = 600;
const MOST_ATTEMPTS = 20;
/** A log may grow without a pause. */
const MOST_READ_AGAIN = 1024 * 1024;
const MAX_DEPTH = 8;
const MAX_FOLDERS = 500;
const SKIPPED_FOLDERS = ["node_modules", "dist", "__pycache__", "build", "target"];

type BasePaths = readonly string[];

/** Returns the file's path, or null. The search may find another file with the same name. */
export async function resolveFilePath(filePath: string, basePaths: BasePaths = []): Promise<string | null> {
  return (await findExactPath(filePath, basePaths)) ?? (await searchByName(filePath, basePaths));
}

/** The same, but if there is no such file, returns the path that it would have. */
export async function resolveTargetPath(filePath: string, basePaths: BasePaths = []): Promise<string> {
  const found = await resolveFilePath(filePath, basePaths);
  if (found) return found;
  return isAbsolutePath(filePath) ? normalize(filePath) : resolve(basePaths.find(Boolean) ?? "", filePath);
}

/**
 * A relative path is only looked for in the first folder. If the file is gone, another one with the same name must not
 * be changed.
 */
export async function findFileToSave(filePath: string, [base]: BasePaths): Promise<string | null> {
  const place = isAbsolutePath(filePath) ? normalize(filePath) : base && resolve(base, filePath);
  return place && (await pathExists(place)) ? place : null;
}

/** Looks only at the places that the path itself can mean, without a search. */
export async function findExactPath(filePath: string, basePaths: BasePaths = []): Promise<string | null> {
  for (const place of exactPlaces(filePath, basePaths.filter(Boolean))) {
    if (await pathExists(place)) return place;
  }
  return null;
}

function exactPlaces(filePath: string, bases: string[]): string[] {
  if (isAbsolutePath(filePath)) return [normalize(filePath)];
  const [firstSegment] = filePath.split(/[/\\]/);
  // The path may begin with the name of the folder itself, as in "project/src/a.md".
  const named = firstSegment ? bases.filter((base) => basename(base) === firstSegment) : [];
  return [
    ...named.map((base) => resolve(dirname(base), filePath)),
    ...bases.map((base) => resolve(base, filePath)),
    resolve(homedir(), filePath),
    resolve("/", filePath),
    ...(bases.length === 0 ? [resolve(filePath)] : []),
  ];
}

const WORKSPACES = "agent-workspaces";

async function searchByName(filePath: string, basePaths: BasePaths): Promise<string | null> {
  const folders = filePath.split(/[/\\]/);
  const name = folders.pop()!;
  const roots = basePaths.filter(Boolean);
  // An absolute path may come from another place. One that leads into these folders, or starts there, means just this
  // file, and not "lib/b/index.js" for "lib/a/index.js".
  const isExact = isAbsolutePath(filePath)
    ? roots.some((root) => isPathWithinRoot(filePath, root))
    : folders.length > 0;
  const cut = filePath.indexOf(WORKSPACES);
  // If the workspace was moved, it is still in the folder of all workspaces.
  if (isAbsolutePath(filePath) && cut >= 0) roots.push(filePath.slice(0, cut + WORKSPACES.length));
  for (const root of name ? roots : []) {
    const found = await searchFileInDir(root, name, folders);
    if (found && (!isExact || endsWith(dirname(found), folders))) return found;
  }
  return null;
}

const endsWith = (path: string, folders: readonly string[]) =>
  countCommon(path, folders) === folders.filter((folder) => folder !== "" && folder !== ".").length;

/** How many of the folders, from the last one on, the path ends with. */
function countCommon(path: string, folders: readonly string[]): number {
  const own = path.split(/[/\\]/).reverse();
  const wanted = folders.filter((folder) => folder !== "" && folder !== ".").reverse();
  const end = wanted.findIndex((folder, index) => folder !== own[index]);
  return end < 0 ? wanted.length : end;
}

/**
 * Finds a file with exactly this name: the one that lies in the most of these folders, or else the first. Links don't
 * count. The folder's own files come before those in subfolders.
 */
export async function searchFileInDir(
  folder: string,
  targetName: string,
  folders: readonly string[] = [],
): Promise<string | null> {
  let entered = 0;
  let best: { place: string; common: number } | undefined;
  const search = async (place: string, depth: number): Promise<boolean> => {
    if (depth > MAX_DEPTH || entered > MAX_FOLDERS) return false;
    const entries: Dirent[] = await readdir(place, { withFileTypes: true }).catch(() => []);
    if (entries.some((entry) => entry.isFile() && entry.name === targetName)) {
      const common = countCommon(place, folders);
      if (!best || common > best.common) best = { place, common };
      if (endsWith(place, folders)) return true;
    }
    for (const entry of entries) {
      if (!entry.isDirectory() || entry.name.startsWith(".") || SKIPPED_FOLDERS.includes(entry.name)) continue;
      entered++;
      if (await search(join(place, entry.name), depth + 1)) return true;
    }
    return false;
  };
  await search(folder, 0);
  return best ? join(best.place, targetName) : null;
}

/** Null if it isn't a file. */
export async function stampFile(path: string): Promise<string | null> {
  const found = await stat(path).catch(() => null);
  return found?.isFile() ? stampOf(found) : null;
}

export const stampOf = ({ size, mtimeMs }: Pick<Stats, "size" | "mtimeMs">): string => `${size}:${mtimeMs}`;

/** Also null for a folder, for a file that can't be read, and for one that is too large to be shown. */
export async function readTextFile(
  path: string,
  maxLength = Number.POSITIVE_INFINITY,
  attempt = 1,
): Promise<ResolvedTextFile | null> {
  try {
    // Taken before the file is read: the stamp may be older than the text, but never newer.
    const stamp = await stampFile(path);
    if (!stamp || !(await isSmallEnoughToShow(path))) return null;
    const bytes = await readFile(path);
    const mayWait = attempt < MOST_ATTEMPTS && bytes.length < MOST_READ_AGAIN;
    if (mayWait && (await isBeingWritten(path, stamp))) {
      await pause(WRITING_MS);
      return readTextFile(path, maxLength, attempt + 1);
    }
    const found = { resolvedPath: path, stamp };
    if (isBinary(bytes)) return { ...found, content: "", isBinary: true };
    // Keeps the byte order mark, since the text may be written back and some programs need it.
    const content = decodeText(bytes, { ignoreBOM: true });
    return {
      ...found,
      content: content.slice(0, maxLength),
      ...(content.length > maxLength && { isCut: true }),
      ...(!isUtf8(bytes) && { isNotUtf8: true }),
    };
  } catch {
    return null;
  }
}

/** Most programs empty a file before they write its new text. What was read between would seem to be all of it. */
async function isBeingWritten(path: string, stampBefore: string): Promise<boolean> {
  const now = await stat(path);
  const age = Math.abs(Date.now() - now.mtimeMs);
  return stampOf(now) !== stampBefore || age < (now.size === 0 ? LONGEST_EMPTY_MS : WRITING_MS);
}

export async function isSmallEnoughToShow(path: string): Promise<boolean> {
  return (await stat(path)).size <= MAX_SHOWN_BYTES;
}

function isAbsolutePath(path: string): boolean {
  return /^(?:\/|[A-Za-z]:[/\\])/.test(path);
}

async function pathExists(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    () => false,
  );
}
