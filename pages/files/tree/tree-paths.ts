// Functions that compare paths, sort entries and arrange the rows of the tree.
import type { DirectoryEntry, FileSearchEntry } from "@velmora/shared/types/files.ts";
import { compareNames } from "@velmora/shared/utils/compare-names.ts";
import { isWindowsPath, normalizePathForCompare } from "../../rules/paths.ts";

export const FILE_TREE_ROW_HEIGHT = 32;
const FILE_TREE_BASE_INDENT = 8;
const FILE_TREE_INDENT_STEP = 16;
const FILE_TREE_STICKY_MAX_DEPTH = 8;

export function normalizePathKey(path: string): string {
  const key = normalizePathForCompare(path, isWindowsPath(path));
  return /^(?:[a-z]:)?$/.test(key) && /[/\\]$/.test(path) ? `${key}/` : key;
}

export function isSamePath(a: string | undefined, b: string | undefined): boolean {
  return Boolean(a && b && normalizePathKey(a) === normalizePathKey(b));
}

export function dedupeByPath<Entry extends { path: string }>(entries: readonly Entry[]): Entry[] {
  return entries.filter(({ path }, index) => entries.findIndex((other) => isSamePath(other.path, path)) === index);
}

/** Returns the folders between the two paths, from the top down. */
export function getAncestorDirectories(root: string, path: string): Set<string> {
  const separator = path.includes("\\") ? "\\" : "/";
  const top = root.replace(/[/\\]+$/, "");
  if (!root || !path.startsWith(top + separator)) return new Set();
  const names = path.slice(top.length).split(/[/\\]/).filter(Boolean).slice(0, -1);
  return new Set(names.map((_, index) => [top, ...names.slice(0, index + 1)].join(separator)));
}

export function sortDirectoryEntries<Entry extends DirectoryEntry>(entries: Entry[]): Entry[] {
  return entries.sort((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || compareNames(a.name, b.name));
}

export function rankFileSearchResults(entries: FileSearchEntry[], query: string): FileSearchEntry[] {
  const begins = ({ name }: FileSearchEntry) => Number(name.toLowerCase().startsWith(query.toLowerCase()));
  return entries.toSorted(
    (a, b) =>
      begins(b) - begins(a) ||
      Number(b.type === "dir") - Number(a.type === "dir") ||
      a.path.length - b.path.length ||
      compareNames(a.name, b.name) ||
      compareNames(a.path, b.path),
  );
}

export const isStickyDepth = (depth: number) => depth < FILE_TREE_STICKY_MAX_DEPTH;

export function getTreeRowIndent(depth: number) {
  const paddingLeft = FILE_TREE_BASE_INDENT + 8 + depth * FILE_TREE_INDENT_STEP;
  return {
    paddingLeft,
    guideLeft: paddingLeft + 7,
    stickyTop: depth * FILE_TREE_ROW_HEIGHT,
    stickyZIndex: Math.max(1, 10 - depth),
  };
}
