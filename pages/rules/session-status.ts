// What the session list shows for each session: it runs, it waits for the person, or it has ended and was not yet
// looked at.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { RunState } from "./run-state.ts";

export type SessionStatus = "running" | "blocked" | "completed" | "failed";

type StatusFields = Pick<
  AgentSessionMeta,
  "parentSessionId" | "sourceDelegationId" | "delegationStatus" | "durablePending" | "stoppedByUser"
>;

interface StatusInput {
  runStates: Iterable<[sessionId: string, state: RunState]>;
  isWaitingForPerson: (sessionId: string) => boolean;
  unviewedCompletions: Iterable<string>;
  hasFailed: (sessionId: string) => boolean;
  sessionsById: Map<string, StatusFields>;
}

/** Sessions without an entry are idle. */
export function computeSessionStatuses(input: StatusInput): Map<string, SessionStatus> {
  const statuses = new Map<string, SessionStatus>();
  for (const [id, state] of input.runStates) {
    if (state.running) statuses.set(id, statusOfRun(state, input.isWaitingForPerson(id)));
  }
  for (const id of input.unviewedCompletions) {
    if (statuses.has(id)) continue;
    if (input.hasFailed(id)) statuses.set(id, "failed");
    else if (!wasCutShort(input.sessionsById.get(id))) statuses.set(id, "completed");
  }
  for (const [id, status] of [...statuses]) {
    if (status === "running" || status === "blocked") markAncestors(statuses, input.sessionsById, id, status);
  }
  return statuses;
}

/** The session was stopped or paused, by the person or by the session above it, so its end is no news. */
function wasCutShort({ stoppedByUser, durablePending, delegationStatus }: StatusFields = {}): boolean {
  const wasEnded = delegationStatus === "cancelled" || delegationStatus === "interrupted";
  return wasEnded || stoppedByUser === true || durablePending === true;
}

function statusOfRun(state: RunState, waits: boolean): SessionStatus {
  if (waits) return "blocked";
  const { contextCompaction } = state;
  return contextCompaction?.status === "running" && contextCompaction.afterCompletedTurn ? "completed" : "running";
}

/** Delegated work shows on everything above it. A session that waits stays "blocked" whatever else runs below it. */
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
