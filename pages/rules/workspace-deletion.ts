// What a person is told before a workspace is deleted. Only a folder of their own keeps its files.
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";

/** A workspace whose folder is the person's own is only taken off the list. */
export function workspaceDeletionLabel({
  projectRootPath,
  externalPath,
}: Pick<AgentWorkspace, "projectRootPath" | "externalPath">): string {
  return externalPath || projectRootPath ? "移除连接" : "删除项目";
}

/** `works` is absent while they have not been counted; `tasks` are the scheduled ones. */
export function describeWorkspaceDeletion(
  { name, projectRootPath, externalPath }: Pick<AgentWorkspace, "name" | "projectRootPath" | "externalPath">,
  sessions?: number,
  tasks = 0,
): string {
  const contents = [
    sessions !== 0 && (sessions === undefined ? "全部工作" : ` ${sessions} 项工作`),
    tasks > 0 && ` ${tasks} 个定时任务`,
  ].filter(Boolean);
  const lost = contents.length > 0 ? `和其中的${contents.join("及")}` : "";
  const folder = externalPath ?? projectRootPath;
  const files = folder ? `你的文件夹 ${folder} 和里面的文件会保留` : "项目里的文件也会一并删除";
  return `将删除项目“${name}”${lost}，无法恢复。${files}。确定要删除吗？`;
}
