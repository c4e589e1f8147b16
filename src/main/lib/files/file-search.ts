// Finds files and folders for the composer's file picker. There is no index: each search walks the folders again, without
// holding up anybody else.
import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import type { FileSearchEntry, FileSearchResult } from "@velmora/shared/types/files.ts";

const IGNORED_FOLDERS = ["node_modules", ".git", "dist", ".next", "__pycache__", ".venv", "build", ".cache"];
const IGNORED_NAMES = [".DS_Store", ".Spotlight-V100", ".Trashes", "Thumbs.db", "desktop.ini"];
const MAX_DEPTH = 10;
const BROWSE_LIMIT_PER_GROUP = 2000;
const BROWSE_LIMIT = 3000;

type Source = FileSearchEntry["source"];

export interface FileSearch {
  rootPath: string;
  query: string;
  limit: number;
  /** Further files and folders of the session, and those of the project. */
  sessionPaths?: readonly string[];
  additionalPaths?: readonly string[];
}

export async function searchWorkspaceFiles(search: FileSearch): Promise<FileSearchResult> {
  const { rootPath, sessionPaths = [], additionalPaths = [] } = search;
  const session: FileSearchEntry[] = [];
  const workspace: FileSearchEntry[] = [];
  await scan(resolve(rootPath), "", "session", session);
  await scanAll(sessionPaths, "session", session);
  await scanAll(additionalPaths, "workspace", workspace);
  const query = search.query.toLowerCase();
  return query ? findMatches(session, workspace, query, search.limit) : browse(session, workspace, search.limit);
}

// --- Reading folders ---------------------------------------------------------------------------------------------------

// All of these add to one list: a project may hold more files than a call takes arguments.

async function scanAll(paths: readonly string[], source: Source, found: FileSearchEntry[]): Promise<void> {
  for (const path of paths) {
    const info = await stat(path).catch(() => null);
    const name = basename(path);
    if (!info || (info.isDirectory() && IGNORED_FOLDERS.includes(name))) continue;
    const isFolder = info.isDirectory();
    found.push({ name: name === "workspace-files" ? "项目文件" : name, path, type: isFolder ? "dir" : "file", source });
    if (isFolder) await scan(path, path, source, found);
  }
}

/** `shown` is how the folder is called in what is found. */
async function scan(folder: string, shown: string, source: Source, found: FileSearchEntry[], depth = 0): Promise<void> {
  const entries: Dirent[] = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    const { name } = entry;
    const isFolder = entry.isDirectory();
    if (IGNORED_NAMES.includes(name) || (isFolder && IGNORED_FOLDERS.includes(name))) continue;
    const path = join(shown, name);
    found.push({ name, path, type: isFolder ? "dir" : "file", source });
    if (isFolder && depth < MAX_DEPTH) await scan(join(folder, name), path, source, found, depth + 1);
  }
}

// --- Choosing ----------------------------------------------------------------------------------------------------------

function browse(session: FileSearchEntry[], workspace: FileSearchEntry[], limit: number): FileSearchResult {
  const perGroup = Math.max(limit, BROWSE_LIMIT_PER_GROUP);
  const [sessionEntries, workspaceEntries] = [pick("", session, perGroup), pick("", workspace, perGroup)];
  const entries = pick("", [...sessionEntries, ...workspaceEntries], BROWSE_LIMIT);
  return { entries, total: session.length + workspace.length, sessionEntries, workspaceEntries };
}

/** Both groups share the places in proportion to their matches; a group with any match gets at least one. */
function findMatches(
  session: FileSearchEntry[],
  workspace: FileSearchEntry[],
  query: string,
  limit: number,
): FileSearchResult {
  const match = (entries: FileSearchEntry[]) => entries.filter((entry) => matches(entry, query));
  const [ofSession, ofWorkspace] = [match(session), match(workspace)];
  const total = ofSession.length + ofWorkspace.length;
  const atLeastOne = (matches: unknown[], share: number) => Math.max(matches.length > 0 ? 1 : 0, share);
  const sessionShare = total <= limit ? limit : atLeastOne(ofSession, Math.round((limit * ofSession.length) / total));
  const workspaceShare = total <= limit ? limit : atLeastOne(ofWorkspace, limit - sessionShare);
  const sessionEntries = pick(query, ofSession, sessionShare);
  const workspaceEntries = pick(query, ofWorkspace, workspaceShare);
  const entries = pick(query, [...sessionEntries, ...workspaceEntries], total);
  return { entries, total, sessionEntries, workspaceEntries };
}

function matches({ name, path }: FileSearchEntry, query: string): boolean {
  const lowerName = name.toLowerCase();
  return lowerName.includes(query) || path.toLowerCase().includes(query) || hasInOrder(lowerName, query);
}

/** The characters may stand apart, as in "ix" for "index". */
function hasInOrder(name: string, query: string): boolean {
  let next = 0;
  for (const character of name) if (character === query[next]) next++;
  return next >= query.length;
}

/** The first ones in order: names that begin with the query, then folders, then short paths. */
function pick(query: string, entries: readonly FileSearchEntry[], count: number): FileSearchEntry[] {
  const ranked = entries.map((entry) => {
    const begins = entry.name.toLowerCase().startsWith(query);
    return { entry, rank: (begins ? 0 : 2e6) + (entry.type === "file" ? 1e6 : 0) + entry.path.length };
  });
  ranked.sort((a, b) => a.rank - b.rank);
  // Comparing names takes long, so it is left for those that may be among the first.
  const last = ranked[count - 1]?.rank ?? Number.POSITIVE_INFINITY;
  const { compare } = new Intl.Collator();
  return ranked
    .filter(({ rank }) => rank <= last)
    .sort((a, b) => a.rank - b.rank || compare(a.entry.name, b.entry.name) || compare(a.entry.path, b.entry.path))
    .slice(0, count)
    .map(({ entry }) => entry);
}
