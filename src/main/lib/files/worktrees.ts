// The worktrees of a repository, and the choice of one in which a session works.
import { existsSync } from "node:fs";
import { basename, resolve } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { GitWorktree } from "@velmora/shared/types/git.ts";
import type { PathGuard } from "../access/path-guard.ts";
import type { SessionIndex } from "../sessions/session-store.ts";
import { realPath } from "../storage/real-path.ts";
import { findGitRoot, getMainRepoRoot, normalizeGitRoot } from "./git-roots.ts";
import { runGitCommand } from "./run-git.ts";

/** In Git's order, without those whose folder is gone. */
export async function listWorktrees(path: string): Promise<GitWorktree[]> {
  const root = await findGitRoot(path);
  const output = root && (await runGitCommand(["worktree", "list", "--porcelain"], root, { quiet: true }));
  if (!output) return [];
  const main = normalizeGitRoot((await getMainRepoRoot(root)) ?? root);
  return output.split(/\n{2,}/).flatMap((block) => readWorktree(block.split("\n"), main));
}

function readWorktree(lines: readonly string[], main: string): GitWorktree[] {
  const read = (start: string) => lines.find((line) => line.startsWith(start))?.slice(start.length);
  const path = read("worktree ");
  if (!path || read("prunable") !== undefined || !existsSync(path)) return [];
  const branch = read("branch refs/heads/") ?? (lines.includes("detached") ? "(detached)" : "unknown");
  const head = (read("HEAD ") ?? "").slice(0, 7);
  return [{ name: basename(path), path, branch, head, isMain: normalizeGitRoot(path) === main }];
}

/** Null lets the session go back to its project's folder. */
export async function setActiveWorktree(
  input: { sessionId: string; worktreePath: string | null },
  { sessions, guard }: { sessions: SessionIndex; guard: PathGuard },
): Promise<AgentSessionMeta> {
  const { sessionId, worktreePath } = input ?? {};
  if (typeof sessionId !== "string" || (worktreePath !== null && typeof worktreePath !== "string")) {
    throw new Error("活动 worktree 参数无效");
  }
  if (!sessions.getAgentSessionMeta(sessionId)) throw new Error(`Agent 会话不存在: ${sessionId}`);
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
