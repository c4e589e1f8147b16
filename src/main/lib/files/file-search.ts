// Finds files and folders for the composer's file picker. There is no index: each search reads the folders again,
// without blocking other work.
import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { setImmediate } from "node:timers/promises";
import type { FileSearchEntry, FileSearchResult } from "@velmora/shared/types/files.ts";
import { compareNames } from "@velmora/shared/utils/compare-names.ts";
import { isLockFile } from "./lock-files.ts";

const IGNORED_FOLDERS = ["node_modules", ".git", "dist", ".next", "__pycache__", ".venv", "build", ".cache"];
const IGNORED_NAMES = [".DS_Store", ".Spotlight-V100", ".Trashes", "Thumbs.db", "desktop.ini"];
/** Folders directly in the session's own folder that hold the agent's notes and plans. They are not offered. */
const INTERNAL_FOLDERS = [".context", ".claude"];
const MAX_DEPTH = 10;
const BROWSE_LIMIT_PER_GROUP = 2000;
const BROWSE_LIMIT = 3000;
/** After this many entries, other work can run in between. */
const ENTRIES_PER_TURN = 2000;

type Source = FileSearchEntry["source"];

export interface FileSearch {
  rootPath: string;
  query: string;
  limit: number;
  /** Further files and folders of the session and of the workspace. */
  sessionPaths?: readonly string[];
  additionalPaths?: readonly string[];
}

export async function searchWorkspaceFiles(search: FileSearch): Promise<FileSearchResult> {
  const { rootPath, sessionPaths = [], additionalPaths = [], limit } = search;
  const query = search.query.toLowerCase();
  const perGroup = query ? limit : Math.max(limit, BROWSE_LIMIT_PER_GROUP);
  const session = createGroup(query, perGroup);
  const workspace = createGroup(query, perGroup);
  await scan(resolve(rootPath), "", "session", session);
  await scanAll(sessionPaths, "session", session);
  await scanAll(additionalPaths, "workspace", workspace);
  const total = session.total + workspace.total;
  const [sessionShare, workspaceShare] = query ? sharePlaces(session, workspace, limit) : [perGroup, perGroup];
  const sessionEntries = eachOnce(session.first(), resolve(rootPath)).slice(0, sessionShare);
  const workspaceEntries = workspace.first().slice(0, workspaceShare);
  const both = createGroup(query, query ? total : BROWSE_LIMIT);
  for (const entry of [...sessionEntries, ...workspaceEntries]) both.add(entry);
  return { entries: both.first(), total, sessionEntries, workspaceEntries };
}

/** Removes duplicates, since attached files are often in the session's own folder as well. */
function eachOnce(entries: readonly FileSearchEntry[], root: string): FileSearchEntry[] {
  const seen = new Set<string>();
  return entries.filter(({ path }) => seen.size < seen.add(resolve(root, path)).size);
}

/** Both groups share the places in proportion to their matches; a group with any match gets at least one. */
function sharePlaces({ total: ofSession }: Group, { total: ofWorkspace }: Group, limit: number): [number, number] {
  const total = ofSession + ofWorkspace;
  if (total <= limit) return [limit, limit];
  const atLeastOne = (matches: number, share: number) => Math.max(matches > 0 ? 1 : 0, share);
  const sessionShare = atLeastOne(ofSession, Math.round((limit * ofSession) / total));
  return [sessionShare, atLeastOne(ofWorkspace, limit - sessionShare)];
}

// --- Reading folders -------------------------------------------------------------------------------------------------

async function scanAll(paths: readonly string[], source: Source, found: Group): Promise<void> {
  for (const path of paths) {
    const info = await stat(path).catch(() => null);
    const name = basename(path);
    if (!info || (info.isDirectory() && IGNORED_FOLDERS.includes(name))) continue;
    const isFolder = info.isDirectory();
    found.add({ name: name === "workspace-files" ? "项目文件" : name, path, type: isFolder ? "dir" : "file", source });
    if (isFolder) await scan(path, path, source, found);
  }
}

/** `shown` is the folder's path in the results. */
async function scan(folder: string, shown: string, source: Source, found: Group, depth = 0): Promise<void> {
  const entries: Dirent[] = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const [index, entry] of entries.entries()) {
    if (index % ENTRIES_PER_TURN === ENTRIES_PER_TURN - 1) await setImmediate();
    const { name } = entry;
    const isFolder = entry.isDirectory();
    if (IGNORED_NAMES.includes(name) || isLockFile(name) || (isFolder && IGNORED_FOLDERS.includes(name))) continue;
    if (shown === "" && INTERNAL_FOLDERS.includes(name)) continue;
    const path = join(shown, name);
    found.add({ name, path, type: isFolder ? "dir" : "file", source });
    if (isFolder && depth < MAX_DEPTH) await scan(join(folder, name), path, source, found, depth + 1);
  }
}

// --- Choosing --------------------------------------------------------------------------------------------------------

/** Keeps only the best matches, since a workspace may have very many files. */
interface Group {
  /** The number of all matches. */
  readonly total: number;
  add(entry: FileSearchEntry): void;
  first(): FileSearchEntry[];
}

interface Ranked {
  entry: FileSearchEntry;
  rank: number;
}

/** Names that begin with the query come first, then folders, then short paths. */
function createGroup(query: string, count: number): Group {
  let total = 0;
  let first: Ranked[] = [];
  let unsorted: Ranked[] = [];
  const sort = () => {
    first = [...first, ...unsorted].sort(order).slice(0, count);
    unsorted = [];
  };
  return {
    get total() {
      return total;
    },
    add(entry) {
      if (!matches(entry, query)) return;
      total++;
      const begins = entry.name.toLowerCase().startsWith(query);
      const rank = (begins ? 0 : 2e6) + (entry.type === "file" ? 1e6 : 0) + entry.path.length;
      const last = first[count - 1];
      if (last && order({ entry, rank }, last) >= 0) return;
      if (unsorted.push({ entry, rank }) === ENTRIES_PER_TURN) sort();
    },
    first() {
      sort();
      return first.map(({ entry }) => entry);
    },
  };
}

function order(a: Ranked, b: Ranked): number {
  return a.rank - b.rank || compareNames(a.entry.name, b.entry.name) || compareNames(a.entry.path, b.entry.path);
}

function matches({ name, path }: FileSearchEntry, query: string): boolean {
  const lowerName = name.toLowerCase();
  return lowerName.includes(query) || path.toLowerCase().includes(query) || hasInOrder(lowerName, query);
}

/** Whether the name contains the characters in this order, as "index" does for "ix". */
function hasInOrder(name: string, query: string): boolean {
  let next = 0;
  for (const character of name) if (character === query[next]) next++;
  return next >= query.length;
}
