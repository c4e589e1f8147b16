// Requests about the files of a session: attachments, folders, and what may be done with single files. Paths come from the
// page; the guard decides about each of them.
import { realpathSync, statSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, resolve } from "node:path";
import type { AgentRequests } from "@velmora/shared/channels/agent.ts";
import { recordPersonalUsage } from "../../personal/store.ts";
import { readFileAccess } from "../lib/access/path-guard.ts";
import { openInTerminal } from "../lib/environment/mac-programs.ts";
import { resolveAttachableFile } from "../lib/files/attachable-file.ts";
import { exists, movePathSafely, renameEntry, rethrowExplained } from "../lib/files/file-changes.ts";
import { searchWorkspaceFiles } from "../lib/files/file-search.ts";
import { classifyPaths, listFolder } from "../lib/files/list-folder.ts";
import { writePreviewText } from "../lib/previews/preview-text.ts";
import { saveFilesToAgentSession, saveFilesToWorkspaceFiles } from "../lib/sessions/dropped-files.ts";
import { openFileOrFolderDialog } from "../lib/sessions/file-pickers.ts";
import { getLocalProjectRootStatus } from "../lib/workspaces/project-root-status.ts";
import * as workspaceIndex from "../lib/workspaces/workspace-index.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

type FileRequest = Extract<
  keyof AgentRequests,
  | `agent:save-files-to-${"session" | "workspace"}`
  | `agent:open-${"folder" | "file-or-folder"}-dialog`
  | `agent:${"attach" | "detach"}-${"directory" | "file"}`
  | `agent:${"list" | "list-attached"}-directory`
  | `agent:${"open" | "delete"}-file`
  | `agent:${"rename" | "move"}-${"" | "attached-"}file`
  | `agent:show-${"" | "attached-"}in-folder`
  | "agent:open-folder-in-terminal"
  | "agent:read-attached-file"
  | "agent:check-paths-type"
  | "agent:search-workspace-files"
  | "agent:write-clipboard-preview"
>;

const MAX_READ_MB = 20;
const REFUSED = "访问路径超出当前会话的授权范围";
const REFUSED_ATTACHED = "访问路径不在允许范围内";

export function agentFileHandlers({ host, services }: IpcContext): Handlers<FileRequest> {
  const { agents, guard, watcher } = services;
  const { sessions } = agents;

  /** The absolute path. */
  function allowed(path: string, access: unknown, refusal: string): string {
    const absolute = resolve(requirePath(path));
    if (!guard.isAllowed(absolute, readFileAccess(access))) throw new Error(refusal);
    return absolute;
  }
  function changeable(path: string, access: unknown, refusal: string): string {
    const absolute = resolve(requirePath(path));
    const verdict = guard.judgeChange(absolute, readFileAccess(access));
    if (verdict === "outside") throw new Error(refusal);
    if (verdict === "whole-project") throw new Error("不能删除、移动或重命名整个项目文件夹");
    return absolute;
  }
  async function rename(path: string, newName: string, access: unknown, refusal: string, tag: string) {
    const source = changeable(path, access, refusal);
    console.log(`[${tag}] 重命名: ${source} → ${await renameEntry(source, newName).catch(rethrowExplained)}`);
  }
  async function move(path: string, folder: string, access: unknown, refusal: string, tag: string) {
    const source = changeable(path, access, refusal);
    const target = await movePathSafely(source, allowed(folder, access, refusal)).catch(rethrowExplained);
    console.log(`[${tag}] 移动: ${source} → ${target}`);
  }

  function changeList(
    sessionId: string,
    list: "attachedDirectories" | "attachedFiles",
    change: (paths: string[]) => string[],
  ): string[] {
    const session = sessions.getAgentSessionMeta(sessionId);
    if (!session) throw new Error(`会话不存在: ${sessionId}`);
    const before = session[list] ?? [];
    const after = change(before);
    if (after !== before) sessions.updateAgentSessionMeta(sessionId, { [list]: after });
    return after;
  }
  const adding = (path: string) => (paths: string[]) => (paths.includes(path) ? paths : [...paths, path]);
  const removing = (path: string) => (paths: string[]) => paths.filter((other) => other !== path);

  return {
    "agent:save-files-to-session": (_from, input) => saveFilesToAgentSession(input),
    "agent:save-files-to-workspace": (_from, input) =>
      saveFilesToWorkspaceFiles(input, { ...workspaceIndex, getLocalProjectRootStatus }),
    async "agent:open-folder-dialog"({ window }) {
      const [path] = await host.dialogs.open({ title: "选择文件夹", folders: true }, window);
      return path ? { path, name: basename(path) || "folder" } : null;
    },
    "agent:open-file-or-folder-dialog": ({ window }) => openFileOrFolderDialog(host.dialogs, window),

    "agent:attach-directory"(_from, { sessionId, directoryPath }) {
      const paths = changeList(sessionId, "attachedDirectories", adding(requirePath(directoryPath)));
      watcher.watchFolder(directoryPath);
      return paths;
    },
    "agent:detach-directory"(_from, { sessionId, directoryPath }) {
      const paths = changeList(sessionId, "attachedDirectories", removing(directoryPath));
      watcher.releaseFolder(directoryPath);
      return paths;
    },
    "agent:attach-file": (_from, { sessionId, filePath }) =>
      changeList(sessionId, "attachedFiles", (paths) => adding(resolveAttachableFile(filePath))(paths)),
    "agent:detach-file": (_from, { sessionId, filePath }) => changeList(sessionId, "attachedFiles", removing(filePath)),

    /** A folder that isn't there yet, such as a new session's, is simply empty. */
    "agent:list-directory": async (_from, path, access) =>
      (await exists(resolve(requirePath(path)))) ? listFolder(allowed(path, access, REFUSED)) : [],
    "agent:list-attached-directory": (_from, path, access) => listFolder(allowed(path, access, REFUSED_ATTACHED)),

    async "agent:delete-file"(_from, filePath, access) {
      const options = readFileAccess(access);
      const path = resolve(guard.sessionFolder(options) ?? homedir(), requirePath(filePath));
      if (!(await exists(path))) {
        console.log(`[Agent 文件] 已不存在，无需删除: ${path}`);
        return;
      }
      await rm(changeable(path, options, REFUSED), { recursive: true, force: true }).catch(rethrowExplained);
      console.log(`[Agent 文件] 已删除: ${path}`);
    },
    "agent:rename-file": (_from, path, newName, access) => rename(path, newName, access, REFUSED, "Agent 文件"),
    "agent:rename-attached-file": (_from, path, newName, access) =>
      rename(path, newName, access, REFUSED_ATTACHED, "附加目录"),
    "agent:move-file": (_from, path, folder, access) => move(path, folder, access, REFUSED, "Agent 文件"),
    "agent:move-attached-file": (_from, path, folder, access) =>
      move(path, folder, access, REFUSED_ATTACHED, "附加目录"),

    async "agent:open-file"(_from, filePath, access) {
      const path = allowed(filePath, access, REFUSED);
      const problem = await host.shell.openPath(path);
      recordPersonalUsage("file.opened", { path, success: !problem }, readFileAccess(access).sessionId);
    },
    "agent:show-in-folder": (_from, path, access) => host.shell.showInFolder(allowed(path, access, REFUSED)),
    "agent:show-attached-in-folder"(_from, path, access) {
      if (guard.isAllowed(resolve(path), readFileAccess(access))) host.shell.showInFolder(resolve(path));
      else console.warn("[IPC] show-attached-in-folder 拒绝越界路径:", path);
    },
    async "agent:open-folder-in-terminal"(_from, folderPath) {
      if (host.app.platform !== "darwin") throw new Error("当前仅支持在 macOS 终端中打开文件夹");
      const folder = realpathSync(allowed(folderPath, undefined, REFUSED));
      if (!statSync(folder).isDirectory()) throw new Error("只能在终端中打开文件夹");
      await openInTerminal(folder);
    },

    async "agent:read-attached-file"(_from, filePath, sessionId, workspaceSlug) {
      const path = resolve(requirePath(filePath));
      if (!(await exists(path))) throw new Error(`文件不存在: ${filePath}`);
      const file = realpathSync(allowed(path, { sessionId, workspaceSlug }, REFUSED_ATTACHED));
      const megabytes = statSync(file).size / 1024 / 1024;
      if (megabytes > MAX_READ_MB) throw new Error(`文件过大（${Math.round(megabytes)}MB），最大支持 ${MAX_READ_MB}MB`);
      return (await readFile(file)).toString("base64");
    },
    "agent:check-paths-type": (_from, paths) => classifyPaths(paths),
    "agent:search-workspace-files": (_from, rootPath, query, limit = 20, additionalPaths, sessionPaths) =>
      searchWorkspaceFiles({ rootPath, query, limit, additionalPaths, sessionPaths }),
    "agent:write-clipboard-preview": (_from, filename, content) => writePreviewText(filename, content),
  };
}

/** An empty path would mean the core's own working folder. */
function requirePath(path: unknown): string {
  if (typeof path !== "string" || !path.trim()) throw new Error("无效的文件路径");
  return path;
}
