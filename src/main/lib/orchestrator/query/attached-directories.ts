// The folders that a run may reach besides its working folder, and how the model is told of them.
import { dirname } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { getAgentSessionWorkspacePath } from "../../storage/config-paths.ts";
import { getWorkspaceAttachedDirectories, getWorkspaceAttachedFiles } from "../../workspaces/attached-paths.ts";
import { getProjectFilesPath } from "../../workspaces/workspace-index.ts";

export function collectAttachedDirectories({
  session,
  workspace,
  extraDirs = [],
}: {
  session?: AgentSessionMeta;
  workspace?: AgentWorkspace;
  extraDirs?: readonly string[];
}): string[] {
  const folders = [
    ...extraDirs,
    ...(workspace && session ? [getAgentSessionWorkspacePath(workspace.slug, session.id)] : []),
    ...(session?.attachedDirectories ?? []),
    ...(session?.attachedFiles ?? []).map((file) => dirname(file)),
  ];
  if (workspace) {
    folders.push(
      ...getWorkspaceAttachedDirectories(workspace.slug),
      ...getWorkspaceAttachedFiles(workspace.slug).map((file) => dirname(file)),
      getProjectFilesPath(workspace.slug),
    );
  }
  return [...new Set(folders.filter(Boolean))];
}

/** Goes to the end of the system prompt. */
export function buildPiAdditionalDirectoriesPrompt(directories: readonly string[]): string {
  if (directories.length === 0) return "";
  return [
    "\n\n<attached_directories>",
    "这些目录已由Velmora授权给当前会话，和当前工作目录同属于用户允许访问的范围。",
    "如需读取或修改这些目录中的内容，请直接使用绝对路径，不要先复制到当前工作目录。",
    ...directories.map((path, index) => `  <directory index="${index + 1}">${escapeMarkup(path)}</directory>`),
    "</attached_directories>",
  ].join("\n");
}
