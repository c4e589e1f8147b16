// Where a run works, and where its plans lie.
import { mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { normalizePathForCompare } from "@velmora/shared/utils/path-compare.ts";
import { getMainRepoRoot } from "../../files/git-roots.ts";
import type { SessionStore } from "../../sessions/session-store.ts";
import { getAgentSessionWorkspacePath } from "../../storage/config-paths.ts";

export async function resolveWorkingFolder(
  session: AgentSessionMeta,
  workspace: AgentWorkspace | undefined,
  sessions: SessionStore,
): Promise<string> {
  if (!workspace) return homedir();
  let worktree = session.activeWorktree;
  if (worktree) {
    const path = sessions.getActiveWorktreePath(session);
    const root = path && (await getMainRepoRoot(path));
    if (!root || normalizePathForCompare(root) !== normalizePathForCompare(worktree.mainRepoRoot)) {
      console.warn(`[Agent 编排] 活动 worktree 已失效，回退默认 cwd: ${worktree.path}`);
      sessions.updateAgentSessionMeta(session.id, { activeWorktree: undefined });
      worktree = undefined;
    }
  }
  return sessions.resolveAgentCwd(workspace, session.id, session.agentCwdMode, worktree) ?? homedir();
}

/** A session outside every workspace has no plans. Undefined also when the folder can't be made. */
export function ensurePlanFolder(workspace: AgentWorkspace | undefined, sessionId: string): string | undefined {
  if (!workspace) return undefined;
  const folder = join(getAgentSessionWorkspacePath(workspace.slug, sessionId), ".context", "plan");
  try {
    mkdirSync(folder, { recursive: true });
    return folder;
  } catch (error) {
    console.error(`[Agent 编排] 创建计划目录失败: ${folder}`, error);
    return undefined;
  }
}
