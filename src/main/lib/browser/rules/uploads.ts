// Decides which files the agent may upload: regular files in the session's folders. Links are resolved first.
import { realpath, stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { isPathWithinRoot } from "../../storage/real-path.ts";

const MAX_FILES = 20;

/** Returns the real paths in the same order. */
export async function assertUploadPaths(allowedRoots: readonly string[], paths: readonly string[]): Promise<string[]> {
  if (paths.length < 1 || paths.length > MAX_FILES) throw new Error(`一次上传文件数量必须为 1 到 ${MAX_FILES}。`);
  if (allowedRoots.length === 0) throw new Error("当前会话没有获授权的文件目录，不能选择上传文件。");
  const roots = (await Promise.all(allowedRoots.map((root) => realpath(root).catch(() => [])))).flat();
  if (roots.length === 0) throw new Error("当前会话的获授权目录不可访问，不能选择上传文件。");
  return Promise.all(paths.map((path) => checkFile(path, roots)));
}

/** Not the system's own errors, since they contain the file's name. */
async function checkFile(path: string, roots: readonly string[]): Promise<string> {
  if (!isAbsolute(path)) throw new Error("上传文件必须使用绝对路径。");
  const file = await realpath(path).catch(() => null);
  if (!file) throw new Error("上传文件不存在或不可访问。");
  const status = await stat(file).catch(() => null);
  if (!status) throw new Error("无法读取上传文件。");
  if (!status.isFile()) throw new Error("上传目标必须是普通文件。");
  if (!roots.some((root) => isPathWithinRoot(file, root))) throw new Error("上传文件不在当前会话获授权的目录内。");
  return file;
}
