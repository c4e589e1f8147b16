import type { FileReadResult, FileTreeNode } from "@velmora/shared/types/skill.ts";

/** Reads the text of a file that may have been deleted. Returns undefined in that case. */
export async function readTextIfThere(
  path: string,
  read: () => Promise<FileReadResult>,
  list: () => Promise<FileTreeNode[]>,
): Promise<string | undefined> {
  try {
    return (await read()).content ?? "";
  } catch (error) {
    if (hasFile(await list(), path)) throw error;
    return undefined;
  }
}

function hasFile(nodes: readonly FileTreeNode[], path: string): boolean {
  return nodes.some((node) => (node.type === "file" ? node.relativePath === path : hasFile(node.children, path)));
}
