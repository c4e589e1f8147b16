// Converts the results of a file search to a tree.
import type { FileSearchEntry } from "@velmora/shared/types/files.ts";
import { compareNames } from "@velmora/shared/utils/compare-names.ts";

export interface FileNode extends FileSearchEntry {
  key: string;
  children: FileNode[];
}

/** If a file's folder wasn't found, the file is put at the top level, with its path. */
export function buildFileMentionTree(entries: readonly FileSearchEntry[]): FileNode[] {
  const nodes = new Map(
    entries.map((entry) => {
      const key = keyOf(entry.source, entry.path);
      return [key, { ...entry, key, children: [] as FileNode[] }];
    }),
  );
  const top: FileNode[] = [];
  for (const node of nodes.values()) {
    const slashed = node.path.replaceAll("\\", "/");
    const parent = nodes.get(keyOf(node.source, slashed.slice(0, Math.max(0, slashed.lastIndexOf("/")))));
    (parent && parent !== node ? parent.children : top).push(node);
  }
  for (const { children } of nodes.values()) children.sort(inOrder);
  return top.sort(inOrder);
}

const keyOf = (source: string, path: string) => `${source}\0${path.replaceAll("\\", "/")}`;

function inOrder(a: FileNode, b: FileNode): number {
  return (
    Number(b.type === "dir") - Number(a.type === "dir") ||
    compareNames(a.name, b.name) ||
    Number(b.source === "workspace") - Number(a.source === "workspace") ||
    compareNames(a.path, b.path)
  );
}

/**
 * Returns the folder if it is the only top-level entry. It is expanded at first, because people look for a file in it.
 */
export const soleFolder = ([first, ...others]: readonly FileNode[]) =>
  first && first.children.length > 0 && others.length === 0 ? first : undefined;

export interface FileRow {
  node: FileNode;
  depth: number;
}

/** Lists the rows from top to bottom. The content of a folder is only included if it is expanded. */
export function listVisibleRows(nodes: readonly FileNode[], expanded: ReadonlySet<string>, depth = 0): FileRow[] {
  return nodes.flatMap((node) => [
    { node, depth },
    ...(expanded.has(node.key) ? listVisibleRows(node.children, expanded, depth + 1) : []),
  ]);
}
