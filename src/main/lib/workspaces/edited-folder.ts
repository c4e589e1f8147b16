// Folders whose files people edit in the program: skills, and the notes of a workspace. Pages send paths relative to
// the folder. They can't lead out of it, neither with ".." nor through links.
import { closeSync, mkdirSync, openSync, readdirSync, readFileSync, readSync, statSync } from "node:fs";
import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import type { FileReadResult, FileTreeNode } from "@velmora/shared/types/skill.ts";
import { compareNames } from "@velmora/shared/utils/compare-names.ts";
import { decodeText, keepLineEnds } from "../files/plain-text.ts";
import { replaceTextFile } from "../storage/edited-file.ts";
import { isPathWithinRoot, resolveGuardedRealPath } from "../storage/real-path.ts";

const FILE_SIZE_LIMIT = 10 * 1024 * 1024;
const BINARY_SAMPLE_SIZE = 8192;
const MAX_TREE_DEPTH = 8;

export interface EditedFolder {
  path: string;
  /** The folder's name in errors, such as "Skill". */
  label: string;
}

// --- Paths -----------------------------------------------------------------------------------------------------------

/** With `asEntry`, a link isn't followed, since it is itself to be deleted or renamed. */
export function resolveChildPath(folder: EditedFolder, relativePath: string, { asEntry = false } = {}): string {
  if (typeof relativePath !== "string" || relativePath === "") throw new Error("相对路径不能为空");
  if (isAbsolute(relativePath)) throw new Error("禁止传入绝对路径");
  const path = resolve(folder.path, relativePath.replaceAll("\\", "/"));
  if (path === resolve(folder.path) || !isPathWithinRoot(path, resolve(folder.path))) {
    throw new Error(`非法路径：禁止访问 ${folder.label} 目录外`);
  }
  const real = resolveGuardedRealPath(asEntry ? dirname(path) : path);
  if (!isPathWithinRoot(real, resolveGuardedRealPath(folder.path))) {
    throw new Error(`非法路径：禁止通过软链接访问 ${folder.label} 目录外`);
  }
  return path;
}

// --- Files -----------------------------------------------------------------------------------------------------------

/** `relativePath` is the path that the page has sent. */
export function readChildFile(folder: EditedFolder, path: string, relativePath: string): FileReadResult {
  const status = statSync(path, { throwIfNoEntry: false });
  if (!status) throw new Error(`文件不存在: ${relativePath}`);
  if (!status.isFile()) throw new Error(`目标不是文件: ${relativePath}`);
  if (status.size > FILE_SIZE_LIMIT) throw new Error(`文件过大（${toMegabytes(status.size)} MB），超过 10 MB 限制`);
  const isText = !isLikelyBinaryFile(path, status.size);
  return {
    relativePath: relative(folder.path, path).split(sep).join("/"),
    isText,
    size: status.size,
    ...(isText && { content: readEditedText(path) }),
  };
}

/**
 * Reads the text in the file's character set, because a GBK file that is read as UTF-8 would be damaged when it is saved.
 * All lines end with "\n", as in the pages' text fields.
 */
export function readEditedText(path: string): string {
  return readFileText(path).replaceAll("\r\n", "\n");
}

/** A file from Windows keeps its line ends. */
export function writeEditedText(path: string, content: string): void {
  const old = statSync(path, { throwIfNoEntry: false }) ? readFileText(path) : "";
  replaceTextFile(path, keepLineEnds(old, content));
}

const readFileText = (path: string) => decodeText(readFileSync(path), { ignoreBOM: true });

export function writeChildFile(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeEditedText(path, content);
}

/**
 * Writes only if the present text is what the page has read. Returns false otherwise. A missing file counts as empty.
 */
export function writeAsExpected(
  expected: string | undefined,
  read: () => string | undefined,
  write: () => void,
): boolean {
  if (expected !== undefined && readOrNothing(read) !== expected) return false;
  write();
  return true;
}

function readOrNothing(read: () => string | undefined): string | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

export function refuseLargeContent(content: string): void {
  const size = Buffer.byteLength(content);
  if (size > FILE_SIZE_LIMIT) throw new Error(`内容过大（${toMegabytes(size)} MB），超过 10 MB 限制`);
}

function toMegabytes(bytes: number): string {
  return (bytes / 1024 / 1024).toFixed(2);
}

/** True if there is a zero byte near the beginning, or if the file can't be read. */
function isLikelyBinaryFile(path: string, size: number): boolean {
  if (size === 0) return false;
  let file: number | undefined;
  try {
    file = openSync(path, "r");
    const sample = Buffer.alloc(Math.min(size, BINARY_SAMPLE_SIZE), 1);
    readSync(file, sample, 0, sample.length, 0);
    return sample.includes(0);
  } catch {
    return true;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

// --- The tree --------------------------------------------------------------------------------------------------------

interface FileTreeOptions {
  /** Left out of the top level. */
  hidden?: string;
  /** Comes before the other files of the top level. */
  first?: string;
}

/** Folders come first, then all is sorted by name. Links and hidden entries are left out. */
export function buildFileTree(root: string, options: FileTreeOptions = {}, parent = "", depth = 0): FileTreeNode[] {
  if (depth > MAX_TREE_DEPTH) return [];
  const nodes = listEntries(join(root, parent)).flatMap((entry): FileTreeNode[] => {
    const { name } = entry;
    const relativePath = parent + name;
    if (name.startsWith(".") || relativePath === options.hidden) return [];
    if (entry.isDirectory()) {
      const children = buildFileTree(root, options, `${relativePath}/`, depth + 1);
      return [{ type: "directory", name, relativePath, children }];
    }
    if (!entry.isFile()) return [];
    const path = join(root, relativePath);
    const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
    return [{ type: "file", name, relativePath, size, isText: !isLikelyBinaryFile(path, size) }];
  });
  const rank = (node: FileTreeNode) => (node.type === "directory" ? 0 : node.relativePath === options.first ? 1 : 2);
  return nodes.sort((one, other) => rank(one) - rank(other) || compareNames(one.name, other.name));
}

function listEntries(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}
