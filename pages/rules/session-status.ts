// What the work list shows for each work: it runs, it waits for the person, or it has ended and was not yet looked at.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { SessionRuntimeState } from "./session-runtime.ts";

export type SessionStatus = "running" | "blocked" | "completed" | "failed";

interface StatusInput {
  runtimes: Iterable<[sessionId: string, state: SessionRuntimeState]>;
  isWaitingForPerson: (sessionId: string) => boolean;
  unviewedCompletions: Iterable<string>;
  hasFailed: (sessionId: string) => boolean;
  sessionsById: Map<string, Pick<AgentSessionMeta, "parentSessionId" | "sourceDelegationId">>;
}

/** Works without an entry are idle. */
export function computeSessionStatuses(input: StatusInput): Map<string, SessionStatus> {
  const statuses = new Map<string, SessionStatus>();
  for (const [id, state] of input.runtimes) {
    if (state.running) statuses.set(id, statusOfRun(state, input.isWaitingForPerson(id)));
  }
  for (const id of input.unviewedCompletions) {
    if (!statuses.has(id)) statuses.set(id, input.hasFailed(id) ? "failed" : "completed");
  }
  for (const [id, status] of [...statuses]) {
    if (status === "running" || status === "blocked") markAncestors(statuses, input.sessionsById, id, status);
  }
  return statuses;
}

function statusOfRun(state: SessionRuntimeState, waits: boolean): SessionStatus {
  if (waits) return "blocked";
  const { contextCompaction } = state;
  return contextCompaction?.status === "running" && contextCompaction.afterCompletedTurn ? "completed" : "running";
}

/** Delegated work shows on everything above it. A work that waits stays "blocked" whatever else runs below it. */
function markAncestors(
  statuses: Map<string, SessionStatus>,
  sessionsById: StatusInput["sessionsById"],
  id: string,
  status: SessionStatus,
): void {
  const seen = new Set([id]);
  let session = sessionsById.get(id);
  while (session?.parentSessionId && session.sourceDelegationId && !seen.has(session.parentSessionId)) {
    const parent = session.parentSessionId;
    if (statuses.get(parent) !== "blocked") statuses.set(parent, status);
    seen.add(parent);
    session = sessionsById.get(parent);
  }
}
