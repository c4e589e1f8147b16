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
 * After the core has refused something, the page no longer knows how the session stands. This reads whether it runs and
 * what it asks, and shows that. Each answer is applied as it comes, so that later events are not undone.
 */
export async function syncWithCore(store: Store, sessionId: string): Promise<void> {
  const runState = runStateAtomFamily(sessionId);
  const asked = store.get(runState)?.startedAt;
  const showRun = (runs: AgentSessionSnapshot[]) => {
    // A run that this page has started meanwhile is newer than the answer.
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
  if (state?.startedAt !== run.startedAt) return freshRunState(state, run.startedAt, run.runGeneration);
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
