// Chooses the worktree in which a session works.
import { resolve } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { getMainRepoRoot, normalizeGitRoot } from "../files/git-roots.ts";
import { listWorktrees } from "../files/worktrees.ts";
import type { SessionIndex } from "../sessions/session-store.ts";
import { realPath } from "../storage/real-path.ts";
import type { PathGuard } from "./path-guard.ts";

/** With null, the session uses its workspace's folder again. */
export async function setActiveWorktree(
  input: { sessionId: string; worktreePath: string | null },
  { sessions, guard }: { sessions: SessionIndex; guard: PathGuard },
): Promise<AgentSessionMeta> {
  const { sessionId, worktreePath } = input ?? {};
  if (typeof sessionId !== "string" || (worktreePath !== null && typeof worktreePath !== "string")) {
    throw new Error("活动 worktree 参数无效");
  }
  if (!sessions.getAgentSessionMeta(sessionId)) throw new Error(`工作不存在: ${sessionId}`);
  if (worktreePath === null) return sessions.updateAgentSessionMeta(sessionId, { activeWorktree: undefined });
  if (!(await guard.isAllowedWithWorktrees(worktreePath, { sessionId }))) {
    throw new Error("无权将该目录设为活动 worktree");
  }

  const path = realPlace(worktreePath);
  const worktree = (await listWorktrees(path)).find(
    (candidate) => !candidate.isMain && normalizeGitRoot(realPlace(candidate.path)) === normalizeGitRoot(path),
  );
  if (!worktree) throw new Error("指定目录不是可用的 linked worktree");
  const mainRepoRoot = await getMainRepoRoot(path);
  if (!mainRepoRoot) throw new Error("无法确认 worktree 的主仓库");
  return sessions.updateAgentSessionMeta(sessionId, {
    activeWorktree: { path, mainRepoRoot: realPlace(mainRepoRoot), branch: worktree.branch, selectedAt: Date.now() },
  });
}

const realPlace = (path: string) => realPath(path) ?? resolve(path);
