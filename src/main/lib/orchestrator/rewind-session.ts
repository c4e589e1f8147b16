// Takes a session that is at rest back to one of its answers.

import { realpathSync } from "node:fs";
import { homedir } from "node:os";
import type { AgentSessionMeta, RewindSessionResult } from "@velmora/shared/types/agent-session.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { normalizePathForCompare } from "@velmora/shared/utils/path-compare.ts";
import {
  type FileRewindResult,
  LAST_TURN,
  resolveUserUuidFromSDK,
  rewindFilesFromSnapshot,
} from "../sessions/file-snapshots.ts";
import { createLocalProjectRootUnavailableError } from "../sessions/project-root-error.ts";
import type { SessionStore } from "../sessions/session-store.ts";
import { getLocalProjectRootStatus } from "../workspaces/project-root-status.ts";
import { getAgentWorkspace } from "../workspaces/workspace-index.ts";
import { collectAttachedDirectories } from "./query/attached-directories.ts";

export interface RewindNeeds {
  sessions: SessionStore;
  /** The ids of all sessions with a run in progress. */
  listActive(): string[];
  /** Whether the session has a run in progress, or one that can be resumed. */
  isRunning(sessionId: string): boolean;
}

export async function rewindSession(
  sessionId: string,
  assistantMessageUuid: string,
  { sessions, listActive, isRunning }: RewindNeeds,
): Promise<RewindSessionResult> {
  const refuseWhileRunning = () => {
    if (isRunning(sessionId)) throw new Error("工作正在运行，请停止后再回退");
  };
  refuseWhileRunning();
  const session = sessions.getAgentSessionMeta(sessionId);
  if (!session) throw new Error("这项工作没有可以回退的记录");

  if (session.agentRuntime && session.agentRuntime !== "pi") {
    await refuseWhileFilesAreInUse(session, sessions, listActive());
    refuseWhileRunning();
    const fileRewind = restoreFiles(session, assistantMessageUuid, sessions);
    const kept = sessions.truncateSDKMessages(sessionId, assistantMessageUuid);
    sessions.updateAgentSessionMeta(sessionId, { resumeAtMessageUuid: assistantMessageUuid });
    console.log(
      `[Agent 编排] 回退完成: sessionId=${sessionId}, 保留 ${kept.length} 条消息, 文件恢复=${fileRewind.canRewind}`,
    );
    return { remainingMessages: kept.length, fileRewind };
  }
  const remainingMessages = await sessions.rewindAgentSession(sessionId, assistantMessageUuid, refuseWhileRunning);
  // Only the conversation is rewound here, never files.
  return { remainingMessages, fileRewind: { canRewind: false } };
}

/** Other sessions in the same folder would go on with files that change under them. */
async function refuseWhileFilesAreInUse(
  { id, workspaceId }: AgentSessionMeta,
  sessions: SessionStore,
  active: string[],
): Promise<void> {
  const rootOf = (workspace?: string) => (workspace ? getAgentWorkspace(workspace)?.projectRootPath : undefined);
  const root = rootOf(workspaceId);
  if (!root) return;
  const own = await resolveLocalProjectRoot(root);
  for (const other of active) {
    const otherRoot = other === id ? undefined : rootOf(sessions.getAgentSessionMeta(other)?.workspaceId);
    // If the other workspace's folder is gone, it can't be the same folder.
    const resolved = otherRoot && (await resolveLocalProjectRoot(otherRoot).catch(() => ""));
    if (resolved === own) throw new Error("同一项目还有其他工作正在运行，请先停止它们，再回退文件");
  }
}

/**
 * Restores files, which is possible only in sessions of the retired runtime. The conversation is rewound even if this
 * fails.
 */
function restoreFiles(
  session: AgentSessionMeta,
  assistantMessageUuid: string,
  sessions: SessionStore,
): FileRewindResult {
  const { id, sdkSessionId = "", forkSourceSdkSessionId: source, workspaceId, agentCwdMode, activeWorktree } = session;
  const uuid = resolveUserUuidFromSDK(sdkSessionId, assistantMessageUuid, source);
  if (!uuid) return { canRewind: false, error: "无法从 SDK session 中解析 user message UUID" };
  if (uuid === LAST_TURN) return { canRewind: true, filesChanged: [] };
  try {
    const workspace = workspaceId ? getAgentWorkspace(workspaceId) : undefined;
    const cwd = sessions.resolveAgentCwd(workspace, id, agentCwdMode, activeWorktree) ?? homedir();
    return rewindFilesFromSnapshot(sdkSessionId, uuid, cwd, source, collectAttachedDirectories({ session, workspace }));
  } catch (error) {
    console.warn("[Agent 编排] 文件恢复失败，继续截断对话:", error);
    return { canRewind: false, error: errorMessage(error) };
  }
}

/** The real path of a workspace's folder, in a form that can be compared with that of another one. */
async function resolveLocalProjectRoot(path: string): Promise<string> {
  const status = await getLocalProjectRootStatus(path);
  if (status !== "available") throw createLocalProjectRootUnavailableError(path, status);
  try {
    const real = realpathSync(path);
    const comparable = normalizePathForCompare(real) || real;
    return process.platform === "win32" ? comparable.toLowerCase() : comparable;
  } catch {
    throw createLocalProjectRootUnavailableError(path, "unavailable");
  }
}
