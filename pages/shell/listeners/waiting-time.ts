// Notes how long each run has waited for the person, because the core doesn't count that as work either.
import type { Store } from "jotai/vanilla";
import { countWait } from "../../rules/run-state.ts";
import { steadyAtom } from "../../state/cells.ts";
import { sameSet } from "../../state/collections.ts";
import {
  pendingAskUserRequestsAtom,
  pendingPermissionRequestsAtom,
  pendingPlanApprovalsAtom,
} from "../../state/requests.ts";
import { runStateAtomFamily, runStateIdsAtom } from "../../state/runs.ts";

const waitingRunsAtom = steadyAtom((get) => {
  const waiting = [get(pendingPermissionRequestsAtom), get(pendingAskUserRequestsAtom), get(pendingPlanApprovalsAtom)];
  return new Set([...get(runStateIdsAtom)].filter((id) => waiting.some((requests) => requests.has(id))));
}, sameSet);

export function followWaits(store: Store): () => void {
  return store.sub(waitingRunsAtom, () => {
    const waiting = store.get(waitingRunsAtom);
    for (const id of store.get(runStateIdsAtom)) {
      store.set(runStateAtomFamily(id), (state) => state && countWait(state, waiting.has(id), Date.now()));
    }
  });
}
