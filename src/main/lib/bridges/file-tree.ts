// A folder as lines of text, for the status that a chat asks for.
import { type Dirent, readdirSync } from "node:fs";
import { join } from "node:path";
import { compareNames } from "@velmora/shared/utils/compare-names.ts";

const FILE_TREE_IGNORE = ["node_modules"];
const TREE_TRUNCATED_NOTICE = "（由于到达显示上限，文件夹子内容不在此展开）";
/** Chats remove ordinary spaces at the beginning of a line. */
const WIDE = "\u3000";

export interface FileTreeOptions {
  dirIcon?: string;
  fileIcon?: string;
  maxDepth?: number;
  maxEntries?: number;
}

export function buildFileTree(root: string, options: FileTreeOptions = {}): string[] {
  const { dirIcon = "📁 ", fileIcon = "📄 ", maxDepth = 3, maxEntries = 50 } = options;
  const lines: string[] = [];

  /** Returns false if the limit was reached. */
  function walk(folder: string, prefix: string, depth: number): boolean {
    const entries = listShown(folder);
    for (const [index, entry] of entries.entries()) {
      if (lines.length >= maxEntries) return false;
      const isLast = index === entries.length - 1;
      const name = entry.isDirectory() ? `${dirIcon}${entry.name}/` : fileIcon + entry.name;
      lines.push(`${prefix}${isLast ? "└─" : "├─"}${WIDE}${name}`);
      if (!entry.isDirectory() || depth >= maxDepth) continue;
      if (!walk(join(folder, entry.name), prefix + (isLast ? WIDE : "│") + WIDE, depth + 1)) return false;
    }
    return true;
  }

  return walk(root, "", 0) ? lines : [...lines, TREE_TRUNCATED_NOTICE];
}

function listShown(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter(({ name }) => !name.startsWith(".") && !FILE_TREE_IGNORE.includes(name))
      .sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || compareNames(a.name, b.name));
  } catch {
    // A folder that is missing or can't be read counts as empty.
    return [];
  }
}
