import type { FileReadResult, FileTreeNode } from "@velmora/shared/types/skill.ts";

/** The text of a file in a folder that is edited here. Nothing when the file is gone. */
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
