// Takes a session that is at rest back to one of its answers.
import { realpathSync } from "node:fs";
import type { RewindSessionResult } from "@velmora/shared/types/agent-session.ts";
import { normalizePathForCompare } from "@velmora/shared/utils/path-compare.ts";
import { createLocalProjectRootUnavailableError } from "../sessions/project-root-error.ts";
import type { SessionStore } from "../sessions/session-store.ts";
import type { RunServices, WorkspaceServices } from "./run-services.ts";

export interface RewindNeeds {
  sessions: SessionStore;
  services: Pick<RunServices, "workspaces">;
  /** Every session with a run in progress. */
  listActive(): string[];
  /** Or has a run that can be resumed. */
  isRunning(sessionId: string): boolean;
}

export async function rewindSession(
  sessionId: string,
  assistantMessageUuid: string,
  { sessions, services, listActive, isRunning }: RewindNeeds,
): Promise<RewindSessionResult> {
  const refuseWhileRunning = () => {
    if (isRunning(sessionId)) throw new Error("会话正在运行中，请停止后再回退");
  };
  refuseWhileRunning();
  const session = sessions.getAgentSessionMeta(sessionId);
  if (!session?.sdkSessionId) throw new Error("会话没有 SDK session ID，无法回退");

  const rootOf = (workspaceId?: string) =>
    workspaceId ? services.workspaces.getAgentWorkspace(workspaceId)?.projectRootPath : undefined;
  const root = rootOf(session.workspaceId);
  if (root) {
    const own = await resolveLocalProjectRoot(root, services.workspaces);
    for (const other of listActive()) {
      const otherRoot = other === sessionId ? undefined : rootOf(sessions.getAgentSessionMeta(other)?.workspaceId);
      // A root that is gone can't be the same.
      const resolved = otherRoot && (await resolveLocalProjectRoot(otherRoot, services.workspaces).catch(() => ""));
      if (resolved === own) throw new Error("同一项目的其他会话正在运行，请先停止同项目的其他会话后再回退文件");
    }
  }
  const remaining = await sessions.rewindAgentSession(sessionId, assistantMessageUuid, refuseWhileRunning);
  // Files stay as they are.
  return { remainingMessages: remaining.length, fileRewind: { canRewind: false } };
}

/** In the form in which two roots are compared. */
async function resolveLocalProjectRoot(path: string, workspaces: WorkspaceServices): Promise<string> {
  const status = await workspaces.getLocalProjectRootStatus(path);
  if (status !== "available") throw createLocalProjectRootUnavailableError(path, status);
  try {
    const real = realpathSync(path);
    const comparable = normalizePathForCompare(real) || real;
    return process.platform === "win32" ? comparable.toLowerCase() : comparable;
  } catch {
    throw createLocalProjectRootUnavailableError(path, "unavailable");
  }
}
