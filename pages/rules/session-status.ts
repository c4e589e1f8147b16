// What the session list shows for each session: that it is running, waits for the person, or has ended and nobody has
// looked at it yet.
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

/**
 * How a session has ended that nobody knows of yet. Of a delegated session, its parent hears. If that was interrupted
 * first, the list says it.
 */
export function unseenEndOf(
  { unseenEnd, endToldBy, delegationStatus, parentSessionId = "" }: AgentSessionMeta,
  sessions: ReadonlyMap<string, Pick<AgentSessionMeta, "durablePending">>,
): AgentSessionMeta["unseenEnd"] {
  if (endToldBy !== "" || !sessions.get(parentSessionId)?.durablePending) return unseenEnd;
  if (delegationStatus === "completed") return "finished";
  return delegationStatus === "failed" ? "failed" : unseenEnd;
}

/** Sessions that aren't in the returned map are idle. */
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

/**
 * Whether the session was stopped or paused, by the person or by the session that delegated it. Its end isn't shown
 * then.
 */
function wasCutShort({ stoppedByUser, durablePending, delegationStatus }: StatusFields = {}): boolean {
  const wasEnded = delegationStatus === "cancelled" || delegationStatus === "interrupted";
  return wasEnded || stoppedByUser === true || durablePending === true;
}

function statusOfRun(state: RunState, waits: boolean): SessionStatus {
  if (waits) return "blocked";
  const { contextCompaction } = state;
  return contextCompaction?.status === "running" && contextCompaction.afterCompletedTurn ? "completed" : "running";
}

/**
 * Shows a delegated session's status on all sessions above it. Sessions that are "blocked" stay so, whatever else runs.
 */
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
