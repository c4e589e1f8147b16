// A daily task leaves a session each day, which must not bury what people have begun themselves.
import type { AgentSessionMeta } from "../types/agent-session.ts";
import { isDelegated } from "./session-tree.ts";

type RunFields = Pick<
  AgentSessionMeta,
  "sourceAutomationId" | "automationGraduated" | "sourceDelegationId" | "parentSessionId"
>;

/** The scheduled task that the session is a run of. Not if a person has gone on with it, or it was delegated in one. */
export function taskOfRun(session: RunFields | undefined): string | undefined {
  return !session || session.automationGraduated || isDelegated(session) ? undefined : session.sourceAutomationId;
}

/** Keeps only the first run of each task, which is the newest one in all lists. */
export function withoutEarlierRuns<Session extends RunFields>(sessions: readonly Session[]): Session[] {
  const tasks = new Set<string>();
  return sessions.filter((session) => {
    const task = taskOfRun(session);
    const isFirst = task === undefined || !tasks.has(task);
    if (task !== undefined) tasks.add(task);
    return isFirst;
  });
}
