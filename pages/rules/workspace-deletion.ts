// The texts that ask whether to delete a workspace. Its files are only kept if its folder is the person's own.
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";

/** True of every deleted session: only the person clears the usage log and the personal memory. */
export const WORDS_THAT_STAY = "已写进“使用记录”和“个人记忆”的文字会留下，可以在设置里清除。";

/** `sessions` is undefined until they have been counted. `tasks` is the number of scheduled tasks. */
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
  return `将删除项目“${name}”${lost}，无法恢复。${files}。${sessions === 0 ? "" : WORDS_THAT_STAY}确定要删除吗？`;
}
