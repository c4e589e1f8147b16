// What agents read of a workspace before each run: its "AGENTS.md", and beside it the file in which they keep what they
// have learned. Earlier versions called the first one "CLAUDE.md", which is why some names here contain "ClaudeMd".
import { existsSync, lstatSync, readFileSync, statSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import type { FileReadResult } from "@velmora/shared/types/skill.ts";
import { renameIfDestinationAbsentWithRetry, rmSyncWithRetry } from "../storage/fs-retry.ts";
import { withPauses } from "../storage/with-pauses.ts";
import { readChildFile, refuseLargeContent, writeAsExpected, writeChildFile } from "./edited-folder.ts";
import { getProjectFilePath } from "./project-file.ts";
import { getAgentWorkspaceBySlug, listAgentWorkspaces } from "./workspace-index.ts";
import { workspacePath } from "./workspace-paths.ts";

const AGENTS_MD = "AGENTS.md";
const LEGACY_MD = "CLAUDE.md";

function getWorkspaceAgentsMdPath(workspaceSlug: string): string {
  return workspacePath(workspaceSlug, AGENTS_MD);
}

/**
 * The main file, and perhaps a second one. In a workspace of the person's own folder, the main one lies there, where
 * other programs read it too. The workspace's file was the one to edit before, so it is shown as long as it is there.
 */
export function listInstructionFiles(workspaceSlug: string): [main: string, second?: string] {
  const own = getWorkspaceAgentsMdPath(workspaceSlug);
  const root = getAgentWorkspaceBySlug(workspaceSlug)?.projectRootPath;
  if (!root) {
    const notes = getProjectFilePath(workspaceSlug);
    // The agent works beside its notes, so a file that it was asked to write may lie there. It is read, too.
    const besideNotes = join(dirname(notes), AGENTS_MD);
    return [!existsSync(own) && existsSync(besideNotes) ? besideNotes : own, notes];
  }
  return existsSync(own) ? [join(root, AGENTS_MD), own] : [join(root, AGENTS_MD)];
}

function findInstructionFile(workspaceSlug: string, isSecond: boolean): string {
  const path = listInstructionFiles(workspaceSlug)[isSecond ? 1 : 0];
  if (!path) throw new Error("这个项目没有第二份指令文件");
  return path;
}

/** Empty if there is no file. Also reads a file with the former name. */
export function readWorkspaceClaudeMd(workspaceSlug: string, isSecond = false): FileReadResult {
  const path = findInstructionFile(workspaceSlug, isSecond);
  const name = basename(path);
  const status = statSync(path, { throwIfNoEntry: false });
  if (status && !status.isFile()) throw new Error(`${name} 不是文件`);
  if (status) return readChildFile({ path: dirname(path), label: "工作区" }, path, name);

  const legacy = join(dirname(path), LEGACY_MD);
  if (isSecond || !statSync(legacy, { throwIfNoEntry: false })) {
    return { relativePath: name, isText: true, size: 0, content: "" };
  }
  const content = readFileSync(legacy);
  return { relativePath: LEGACY_MD, isText: true, size: content.length, content: content.toString("utf8") };
}

export function writeWorkspaceClaudeMd(
  workspaceSlug: string,
  content: string,
  expected?: string,
  isSecond = false,
): boolean {
  refuseLargeContent(content);
  const path = findInstructionFile(workspaceSlug, isSecond);
  // Writing would make an empty folder in place of the person's own, in which the next run would work.
  const root = getAgentWorkspaceBySlug(workspaceSlug)?.projectRootPath;
  if (root && dirname(path) === resolve(root) && !existsSync(root)) throw new Error(`找不到项目文件夹：${root}`);
  return writeAsExpected(
    expected,
    () => readWorkspaceClaudeMd(workspaceSlug, isSecond).content,
    () => {
      writeChildFile(path, content);
      console.log(`[Agent 工作区] 已更新工作区 ${basename(path)}: ${workspaceSlug}`);
    },
  );
}

/** Called at start: renames files of earlier versions. If both files exist and differ, both stay. Never fails. */
export async function migrateWorkspaceInstructionFiles(): Promise<void> {
  for await (const { slug } of withPauses(listAgentWorkspaces())) {
    try {
      migrateInstructionFile(slug);
    } catch (error) {
      console.error(`[Agent 工作区] 迁移工作区指令失败，已保留原文件 (${slug}):`, error);
    }
  }
}

function migrateInstructionFile(slug: string): void {
  const [legacy, current] = [workspacePath(slug, LEGACY_MD), getWorkspaceAgentsMdPath(slug)];
  const legacyStatus = lstatSync(legacy, { throwIfNoEntry: false });
  const status = lstatSync(current, { throwIfNoEntry: false });
  if (!legacyStatus) return;
  if (!legacyStatus.isFile()) {
    console.warn(`[Agent 工作区] 跳过非普通 legacy 指令文件: ${legacy}`);
  } else if (status && !status.isFile()) {
    console.warn(`[Agent 工作区] AGENTS.md 不是普通文件，保留 legacy 指令文件: ${current}`);
  } else if (!status) {
    const isMoved = renameIfDestinationAbsentWithRetry(legacy, current);
    if (isMoved) console.log(`[Agent 工作区] 已迁移工作区指令: ${slug}/${LEGACY_MD} → ${AGENTS_MD}`);
    else console.warn(`[Agent 工作区] 迁移期间目标已出现，保留 legacy 指令文件下次重试: ${slug}`);
  } else if (readFileSync(legacy).equals(readFileSync(current))) {
    rmSyncWithRetry(legacy);
    console.log(`[Agent 工作区] 已清理重复 legacy 指令文件: ${slug}/${LEGACY_MD}`);
  } else {
    console.warn(`[Agent 工作区] 检测到指令文件冲突，已保留两份文件等待用户处理: ${slug}`);
  }
}
