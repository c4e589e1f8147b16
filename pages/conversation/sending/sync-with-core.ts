import type { AgentSessionSnapshot } from "@velmora/shared/types/agent-session.ts";
import type { PrimitiveAtom, Setter } from "jotai";
import type { Store } from "jotai/vanilla";
import { freshRunState, type RunState } from "../../rules/run-state.ts";
import { batch } from "../../state/batch.ts";
import { setMapList } from "../../state/collections.ts";
import {
  pendingAskUserRequestsAtom,
  pendingPermissionRequestsAtom,
  pendingPlanApprovalsAtom,
} from "../../state/requests.ts";
import { runStateAtomFamily } from "../../state/runs.ts";

/**
 * After the core has refused a request, the page no longer knows the session's state. This reads whether it is running
 * and what it asks, and shows that. Each answer is applied immediately, so that it doesn't replace later events.
 */
export async function syncWithCore(store: Store, sessionId: string): Promise<void> {
  const runState = runStateAtomFamily(sessionId);
  const asked = store.get(runState)?.startedAt;
  const showRun = (runs: AgentSessionSnapshot[]) => {
    // If this page has started a run in the meantime, it is newer than the answer.
    if (store.get(runState)?.startedAt !== asked) return;
    const run = runs.find((candidate) => candidate.sessionId === sessionId);
    store.set(runState, (state) =>
      run ? followRun(state, run) : state?.running ? { ...state, running: false } : state,
    );
  };
  try {
    await Promise.all([
      pageBridge.listActiveAgentSessionSnapshots().then(showRun),
      pageBridge.getPendingRequests().then(({ permissions, askUsers, exitPlans }) => {
        batch(store, (_get, set) => {
          showRequests(set, pendingPermissionRequestsAtom, sessionId, permissions);
          showRequests(set, pendingAskUserRequestsAtom, sessionId, askUsers);
          showRequests(set, pendingPlanApprovalsAtom, sessionId, exitPlans);
        });
      }),
    ]);
  } catch (error) {
    console.error("[AgentView] 无法核对工作状态:", error);
  }
}

function followRun(state: RunState | undefined, run: AgentSessionSnapshot): RunState {
  if (state?.startedAt !== run.startedAt) return freshRunState(state, run);
  return state.backgroundWaiting ? state : { ...state, running: true, runGeneration: run.runGeneration };
}

function showRequests<Request extends { sessionId: string }>(
  set: Setter,
  cell: PrimitiveAtom<Map<string, Request[]>>,
  sessionId: string,
  requests: Request[],
): void {
  const own = requests.filter((request) => request.sessionId === sessionId);
  set(cell, (all) => setMapList(all, sessionId, own));
}
