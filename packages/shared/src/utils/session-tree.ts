import type { AgentSessionMeta } from "../types/agent-session.ts";

/** Whether another session has handed its task to this one. */
export function isDelegated({
  sourceDelegationId,
  parentSessionId,
}: Pick<AgentSessionMeta, "sourceDelegationId" | "parentSessionId">): boolean {
  return Boolean(sourceDelegationId && parentSessionId);
}

/** The sessions that were delegated from this one itself, including the steps of workflows. */
export function childrenOf(sessions: readonly AgentSessionMeta[], parentId: string): AgentSessionMeta[] {
  return sessions.filter((session) => isDelegated(session) && session.parentSessionId === parentId);
}

/** The session and all that were delegated from it, at any depth. They are moved together. */
export function collectSessionTree(sessions: readonly AgentSessionMeta[], rootId: string): AgentSessionMeta[] {
  const ids = new Set([rootId]);
  for (let known = 0; known < ids.size; ) {
    known = ids.size;
    for (const { id, sourceDelegationId, parentSessionId = "", rootSessionId } of sessions) {
      if (sourceDelegationId && (ids.has(parentSessionId) || rootSessionId === rootId)) ids.add(id);
    }
  }
  return sessions.filter(({ id }) => ids.has(id));
}
