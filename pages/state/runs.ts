// The state of all runs, with a separate cell for each session, and values that are derived from it.
import { atom, type WritableAtom } from "jotai";
import { IDLE_RUN, type RunState, sameRunSummary } from "../rules/run-state.ts";
import { computeSessionStatuses } from "../rules/session-status.ts";
import { applyUpdate, steadyAtom, type Update } from "./cells.ts";
import { sameMap, sameSet, setMember } from "./collections.ts";
import {
  browserNoticeSessionsAtom,
  pendingAskUserRequestsAtom,
  pendingPermissionRequestsAtom,
  pendingPlanApprovalsAtom,
} from "./requests.ts";
import { onSessionForgotten, sessionFamily, sessionMapAtom, sessionSetAtom } from "./session-cells.ts";
import { delegatedChildrenAtom, sessionsByIdAtom } from "./sessions.ts";

type KnownRun = RunState | undefined;

const runStateIdsCell = atom(new Set<string>());
/** The sessions that have a run state. */
export const runStateIdsAtom = atom((get) => get(runStateIdsCell));

export const runStateAtomFamily = sessionFamily((id): WritableAtom<KnownRun, [Update<KnownRun>], void> => {
  const cell = atom<KnownRun>(undefined);
  return atom(
    (get) => get(cell),
    (get, set, update) => {
      const previous = get(cell);
      const next = applyUpdate(previous, update);
      if (next === previous) return;
      set(cell, next);
      set(runStateIdsCell, (ids) => setMember(ids, id, next !== undefined));
    },
  );
});
onSessionForgotten((set, id) => set(runStateAtomFamily(id), undefined));

/** All run states. This changes with every token count, so views should use the families or the cells below. */
export const runStatesAtom = atom(
  (get) => {
    const states = new Map<string, RunState>();
    for (const id of get(runStateIdsAtom)) {
      const state = get(runStateAtomFamily(id));
      if (state) states.set(id, state);
    }
    return states;
  },
  (get, set, update: Update<Map<string, RunState>>) => {
    const previous = get(runStatesAtom);
    const next = applyUpdate(previous, update);
    for (const id of new Set([...previous.keys(), ...next.keys()])) set(runStateAtomFamily(id), next.get(id));
  },
);

export const sessionUsageAtomFamily = sessionFamily((id) =>
  steadyAtom((get) => get(runStateAtomFamily(id)) ?? IDLE_RUN, sameRunSummary),
);

export const sessionRunningAtomFamily = sessionFamily((id) =>
  steadyAtom(
    (get) => get(runStateAtomFamily(id)) ?? IDLE_RUN,
    (a, b) => a.running === b.running && a.backgroundWaiting === b.backgroundWaiting,
  ),
);

export const runningSessionIdsAtom = steadyAtom((get) => {
  const ids = [...get(runStateIdsAtom)].filter((id) => get(sessionRunningAtomFamily(id)).running);
  return new Set(ids);
}, sameSet);

/** Sessions whose run has ended while they weren't open. */
export const unviewedCompletionsAtom = sessionSetAtom("session");
/** Sessions whose last run failed. */
export const failedSessionIdsAtom = sessionSetAtom("session");
/** Sessions whose last run the person stopped. */
export const stoppedByUserAtom = sessionSetAtom("session");

export const sessionStatusMapAtom = steadyAtom((get) => {
  const waiting = [
    get(pendingPermissionRequestsAtom),
    get(pendingAskUserRequestsAtom),
    get(pendingPlanApprovalsAtom),
  ] as const;
  const withNotice = get(browserNoticeSessionsAtom);
  const failed = get(failedSessionIdsAtom);
  return computeSessionStatuses({
    runStates: get(runStatesAtom),
    isWaitingForPerson: (id) => withNotice.has(id) || waiting.some((requests) => (requests.get(id)?.length ?? 0) > 0),
    unviewedCompletions: get(unviewedCompletionsAtom),
    hasFailed: (id) => failed.has(id),
    sessionsById: get(sessionsByIdAtom),
  });
}, sameMap);

export function countQueuedItems(queues: Map<string, unknown[]>): number {
  let count = 0;
  for (const queue of queues.values()) count += queue.length;
  return count;
}

/**
 * The number of sessions that have ended or need an answer from the person. The end of a delegated one is its parent's
 * business.
 */
export const dockBadgeCountAtom = atom((get) => {
  const sessions = get(sessionsByIdAtom);
  const isNews = (id: string) => !sessions.get(id)?.archived && !sessions.get(id)?.sourceDelegationId;
  return (
    [...get(unviewedCompletionsAtom)].filter(isNews).length +
    get(browserNoticeSessionsAtom).size +
    countQueuedItems(get(pendingPermissionRequestsAtom)) +
    countQueuedItems(get(pendingAskUserRequestsAtom)) +
    countQueuedItems(get(pendingPlanApprovalsAtom))
  );
});

export interface DelegationGroupStatus {
  running: boolean;
  paused: boolean;
  startedAt?: number;
}

/** The combined status of the sessions that were delegated by this one. */
export const delegationGroupStatusAtomFamily = sessionFamily((id) =>
  steadyAtom(
    (get): DelegationGroupStatus => {
      const children = get(delegatedChildrenAtom);
      const visited = new Set([id]);
      const group = { running: false, paused: false };
      const starts: number[] = [];
      for (const parent of visited) {
        for (const child of children.get(parent) ?? []) {
          if (visited.has(child.id)) continue;
          visited.add(child.id);
          const usage = get(sessionUsageAtomFamily(child.id));
          const isAtWork = usage.running || usage.backgroundWaiting === true;
          const isPaused = !isAtWork && child.durablePending === true && !child.stoppedByUser;
          group.running ||= isAtWork;
          group.paused ||= isPaused;
          if (isAtWork || isPaused) starts.push(usage.countsFrom ?? usage.startedAt ?? child.createdAt);
        }
      }
      return {
        running: group.running,
        paused: group.paused && !group.running,
        ...(starts.length > 0 && { startedAt: Math.min(...starts) }),
      };
    },
    (a, b) => a.running === b.running && a.paused === b.paused && a.startedAt === b.startedAt,
  ),
);

/** The last error from the stream of the run. */
export const agentStreamErrorsAtom = sessionMapAtom<string>("session");
/** The stored messages of a session are loaded again when its number changes. */
export const sessionSendCounterAtom = sessionMapAtom<number>("session");
