// Reads and writes the memory files of a workspace: its "AGENTS.md", and the notes that agents write in a separate
// folder.
import type { FileReadResult, FileTreeNode } from "@velmora/shared/types/skill.ts";
import type { WorkspaceMemorySummary } from "@velmora/shared/types/workspace.ts";
import { baseName } from "../../rules/paths.ts";
import { readTextIfThere } from "../parts/text-if-there.ts";
import { matchesQuery } from "../parts/texts.ts";

export interface MemoryFile {
  /** "claude" is the instruction file, "second" the one that agents read in addition, and "auto" a note. */
  kind: "claude" | "second" | "auto";
  relativePath: string;
}

export const INSTRUCTION_FILE: MemoryFile = { kind: "claude", relativePath: "AGENTS.md" };
/** Returns undefined if agents only read one instruction file. */
export function findSecondFile({ secondFile }: WorkspaceMemorySummary): MemoryFile | undefined {
  return secondFile && { kind: "second", relativePath: baseName(secondFile.path) };
}

export const MEMORY_INDEX: MemoryFile = { kind: "auto", relativePath: "MEMORY.md" };

export function readMemoryFile(slug: string, { kind, relativePath }: MemoryFile): Promise<FileReadResult> {
  return kind === "auto"
    ? pageBridge.readWorkspaceAutoMemoryFile(slug, relativePath)
    : pageBridge.readWorkspaceClaudeMd(slug, kind === "second");
}

/** Returns undefined if the file doesn't exist. */
export function readMemoryText(slug: string, file: MemoryFile): Promise<string | undefined> {
  const list = () => pageBridge.listWorkspaceAutoMemoryFiles(slug);
  return readTextIfThere(file.relativePath, () => readMemoryFile(slug, file), list);
}

/** Returns false if the file no longer contains the `expected` text. */
export function writeMemoryFile(slug: string, file: MemoryFile, text: string, expected?: string): Promise<boolean> {
  return file.kind === "auto"
    ? pageBridge.writeWorkspaceAutoMemoryFile(slug, file.relativePath, text, expected)
    : pageBridge.writeWorkspaceClaudeMd(slug, text, expected, file.kind === "second");
}

export function absoluteMemoryPath(summary: WorkspaceMemorySummary, file: MemoryFile): string {
  const { claudeMd, secondFile, autoMemory } = summary;
  if (file.kind !== "auto") return (file.kind === "second" ? secondFile : claudeMd)?.path ?? "";
  const { directory } = autoMemory;
  const separator = directory.includes("\\") && !directory.includes("/") ? "\\" : "/";
  return [directory.replace(/[/\\]+$/, ""), ...file.relativePath.split(/[/\\]/)].join(separator);
}

/** Adds the index file if it doesn't exist yet. It is created when it is saved. */
export function withMemoryIndexEntry(nodes: FileTreeNode[]): FileTreeNode[] {
  const { relativePath } = MEMORY_INDEX;
  if (nodes.some((node) => node.relativePath === relativePath)) return nodes;
  return [{ type: "file", name: relativePath, relativePath, size: 0, isText: true }, ...nodes];
}

export function filterMemoryTree(nodes: FileTreeNode[], query: string): FileTreeNode[] {
  if (!query) return nodes;
  return nodes.flatMap((node): FileTreeNode[] => {
    const matches = matchesQuery(query, node.name, node.relativePath);
    if (node.type === "file") return matches ? [node] : [];
    const children = filterMemoryTree(node.children, query);
    return matches || children.length > 0 ? [{ ...node, children }] : [];
  });
}

export function describeMemoryChange(time: number | undefined): string {
  if (!time) return "写下内容后会保存在这里";
  const digits = "2-digit";
  const form = { month: digits, day: digits, hour: digits, minute: digits } as const;
  return `更新于 ${new Date(time).toLocaleString("zh-CN", form)}`;
}
