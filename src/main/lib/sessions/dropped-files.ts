// Saves files that people drop on a conversation or add to a workspace. No file is ever replaced: a taken name gets a
// number.
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, posix, relative, resolve, win32 } from "node:path";
import type {
  FileUpload,
  SavedFile,
  SaveFilesToSessionInput,
  SaveFilesToWorkspaceInput,
} from "@velmora/shared/types/files.ts";
import { fsErrorCode } from "../../../host/busy-files.ts";
import { estimateBytes, MAX_FILE_BYTES } from "../files/attachments.ts";
import { noteOwnChange } from "../files/changed-files.ts";
import { awaitDisks } from "../storage/away-disks.ts";
import { getAgentSessionWorkspacePath } from "../storage/config-paths.ts";
import { requireFolderName } from "../storage/folder-name.ts";
import { isPathWithinRoot, resolveGuardedRealPath } from "../storage/real-path.ts";
import { getLocalProjectRootStatus } from "../workspaces/project-root-status.ts";
import { getAgentWorkspaceBySlug, getWorkspaceFilesPath } from "../workspaces/workspace-index.ts";
import { createLocalProjectRootUnavailableError } from "./project-root-error.ts";

/** Saves files to the session's own folder. If a file is too large, only its name is returned. */
export function saveFilesToAgentSession({ workspaceSlug, sessionId, files }: SaveFilesToSessionInput): SavedFile[] {
  const folder = getAgentSessionWorkspacePath(requireFolderName(workspaceSlug), requireFolderName(sessionId));
  for (const { filename } of files) resolveSafeWorkspaceFilePath(folder, filename);
  const taken = new Set<string>();
  const saved: SavedFile[] = [];
  for (const { filename, data } of files) {
    const targetPath = findFreePath(folder, filename, taken);
    taken.add(targetPath);
    mkdirSync(dirname(targetPath), { recursive: true });
    if (isTooLarge({ data }, "文件")) continue;
    const bytes = Buffer.from(data, "base64");
    noteOwnChange(targetPath);
    writeFileSync(targetPath, bytes, { flag: "wx" });
    saved.push({ filename: relative(folder, targetPath), targetPath });
    console.log(`[Agent 服务] 文件已保存: ${folder} (${bytes.length} bytes)`);
  }
  return saved;
}

/** Saves files to the workspace's files. */
export async function saveFilesToWorkspaceFiles({
  workspaceSlug,
  files,
}: SaveFilesToWorkspaceInput): Promise<SavedFile[]> {
  const workspace = getAgentWorkspaceBySlug(workspaceSlug);
  if (!workspace) throw new Error(`指定的 Agent 项目不存在或已删除: ${workspaceSlug}`);
  const { projectRootPath } = workspace;
  if (projectRootPath) {
    await awaitDisks([projectRootPath]);
    const status = await getLocalProjectRootStatus(projectRootPath);
    if (status !== "available") throw createLocalProjectRootUnavailableError(projectRootPath, status);
  }
  const folder = projectRootPath ?? getWorkspaceFilesPath(workspaceSlug);
  for (const { filename } of files) resolveSafeWorkspaceFilePath(folder, filename);
  const saved: SavedFile[] = [];
  for (const file of files) {
    if (isTooLarge(file, "项目文件")) continue;
    const bytes = Buffer.from(file.data, "base64");
    const targetPath = await writeUniqueWorkspaceFile(folder, file.filename, bytes);
    saved.push({ filename: relative(folder, targetPath), targetPath });
    console.log(`[Agent 服务] 工作区文件已保存: ${folder} (${bytes.length} bytes)`);
  }
  return saved;
}

function findFreePath(folder: string, filename: string, taken: ReadonlySet<string>): string {
  for (let count = 0; ; count++) {
    const path = resolveSafeWorkspaceFilePath(folder, numberedName(filename, count));
    if (!taken.has(path) && !existsSync(path)) return path;
  }
}

async function writeUniqueWorkspaceFile(folder: string, filename: string, bytes: Buffer): Promise<string> {
  for (let count = 0; ; count++) {
    const path = resolveSafeWorkspaceFilePath(folder, numberedName(filename, count));
    await mkdir(dirname(path), { recursive: true });
    try {
      noteOwnChange(path);
      await writeFile(path, bytes, { flag: "wx" });
      return path;
    } catch (error) {
      if (fsErrorCode(error) !== "EEXIST") throw error;
    }
  }
}

/**
 * The path for a file. Its name may contain folders, written as on any system, but it must stay inside `folder`, even
 * if there are links.
 */
function resolveSafeWorkspaceFilePath(folder: string, name: string): string {
  const parts = name.split(/[/\\]+/);
  const path = resolve(folder, name);
  const isUnsafe =
    name === "" ||
    posix.isAbsolute(name) ||
    win32.isAbsolute(name) ||
    parts.includes("..") ||
    path === resolve(folder) ||
    !isPathWithinRoot(resolveGuardedRealPath(dirname(path)), resolveGuardedRealPath(folder));
  if (isUnsafe) throw new Error(`项目文件名不安全，拒绝保存: ${name}`);
  return path;
}

/**
 * The longest file name of most disks, in bytes. Windows and macOS count letters, so names from there may be longer.
 */
const MAX_NAME_BYTES = 255;

/**
 * "report.pdf" becomes "report-1.pdf", then "report-2.pdf" and so on. If the name gets too long, its end is cut off
 * before the number.
 */
export function numberedName(name: string, count: number): string {
  if (count === 0 && process.platform !== "linux") return name;
  const start = Math.max(name.lastIndexOf("/"), name.lastIndexOf("\\")) + 1;
  const dot = name.lastIndexOf(".");
  const end = dot > start ? dot : name.length;
  const suffix = `${count === 0 ? "" : `-${count}`}${name.slice(end)}`;
  const stem = Array.from(name.slice(start, end));
  while (stem.length > 1 && Buffer.byteLength(stem.join("") + suffix) > MAX_NAME_BYTES) stem.pop();
  return name.slice(0, start) + stem.join("") + suffix;
}

function isTooLarge({ data }: Pick<FileUpload, "data">, what: string): boolean {
  const bytes = estimateBytes(data);
  if (bytes <= MAX_FILE_BYTES) return false;
  const megabytes = (bytes / 1024 / 1024).toFixed(1);
  console.warn(`[Agent 服务] ${what}超过 100MB 限制，跳过一个 ${megabytes} MB 的文件`);
  return true;
}
