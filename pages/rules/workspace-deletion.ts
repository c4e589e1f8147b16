// The texts that ask whether to delete a workspace. Its files are only kept if its folder is the person's own.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { isDelegated } from "@velmora/shared/utils/session-tree.ts";
import { ownerSlug } from "./paths.ts";

/**
 * True of every deleted session: only the person clears the usage log and the personal memory, and models get pictures
 * from copies that expire by themselves.
 */
export const WHAT_STAYS =
  "已写进“使用记录”和“个人记忆”的文字会留下，可以在设置里清除；给模型看过的图片，临时副本 7 天后过期。";

/** The sessions of other workspaces that use files of this one, such as those that were moved out of it. */
export function usersElsewhere(
  { id, slug }: Pick<AgentWorkspace, "id" | "slug">,
  sessions: readonly AgentSessionMeta[],
): AgentSessionMeta[] {
  return sessions.filter(
    (session) =>
      session.workspaceId !== id &&
      !isDelegated(session) &&
      [session.attachedDirectories, session.attachedFiles].flat().some((path) => path && ownerSlug(path) === slug),
  );
}

/**
 * `sessions` is undefined until they have been counted. `tasks` is the number of scheduled tasks, and `users` are the
 * titles of the sessions elsewhere that use the files.
 */
export function describeWorkspaceDeletion(
  { name, projectRootPath, externalPath }: Pick<AgentWorkspace, "name" | "projectRootPath" | "externalPath">,
  sessions?: number,
  tasks = 0,
  users: readonly string[] = [],
): string {
  const contents = [
    sessions !== 0 && (sessions === undefined ? "全部工作" : ` ${sessions} 项工作`),
    tasks > 0 && ` ${tasks} 个定时任务`,
  ].filter(Boolean);
  const lost = contents.length > 0 ? `和其中的${contents.join("及")}` : "";
  const folder = externalPath ?? projectRootPath;
  const titles = users.slice(0, 2).map((title) => `“${title}”`);
  const named = `${titles.join("、")}${users.length > 2 ? `等 ${users.length} 项工作` : ""}`;
  const inUse = users.length > 0 ? `，而其他项目里的${named}还在使用它们` : "";
  const files = folder ? `你的文件夹 ${folder} 和里面的文件会保留` : `项目里的文件也会一并删除${inUse}`;
  return `将删除项目“${name}”${lost}，无法恢复。${files}。${sessions === 0 ? "" : WHAT_STAYS}确定要删除吗？`;
}
