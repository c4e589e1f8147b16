import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { findLastFailure } from "@velmora/shared/utils/errors/last-failure.ts";
import { atom } from "jotai";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { batch } from "../../state/batch.ts";
import { removeMapKey, setMapKey, setMember } from "../../state/collections.ts";
import { agentStreamErrorsAtom, sessionRunningAtomFamily, stoppedByUserAtom } from "../../state/runs.ts";
import { sessionFamily, sessionMapAtom } from "../../state/session-cells.ts";
import { backgroundRunStatusAtomFamily } from "../delegation/background-run-status.ts";
import { changeHistory, loadSessionHistory } from "../history.ts";
import { syncWithCore } from "../sending/sync-with-core.ts";

const requestsAtom = sessionMapAtom<"pause" | "resume">();

/**
 * Whether a request to pause or resume the run is pending. The request to resume only returns when the run is over, so
 * it counts as pending only until the run has begun.
 */
export const isRunControlPendingAtomFamily = sessionFamily((sessionId) =>
  atom((get) => {
    const request = get(requestsAtom).get(sessionId);
    const isAtWork =
      get(sessionRunningAtomFamily(sessionId)).running || get(backgroundRunStatusAtomFamily(sessionId)).running;
    return request === "pause" || (request === "resume" && !isAtWork);
  }),
);

export async function pauseSessionRun(store: Store, sessionId: string): Promise<void> {
  await control(store, sessionId, "pause", () => pageBridge.pauseAgent(sessionId));
}

export async function resumeSessionRun(store: Store, sessionId: string): Promise<void> {
  batch(store, (get, set) => {
    changeHistory({ get, set }, sessionId, withoutFailure);
    set(stoppedByUserAtom, (ids) => setMember(ids, sessionId, false));
    set(agentStreamErrorsAtom, (errors) => removeMapKey(errors, sessionId));
  });
  await control(store, sessionId, "resume", () => pageBridge.resumeAgent(sessionId));
}

/** The run continues. The core removes the error message too. */
function withoutFailure(messages: SDKMessage[]): SDKMessage[] {
  const failure = findLastFailure(messages.toReversed());
  return failure ? messages.filter((message) => message !== failure) : messages;
}

async function control(
  store: Store,
  sessionId: string,
  kind: "pause" | "resume",
  request: () => Promise<void>,
): Promise<void> {
  store.set(requestsAtom, (all) => setMapKey(all, sessionId, kind));
  try {
    await request();
  } catch (error) {
    toast.error(getIpcErrorMessage(error, kind === "pause" ? "任务未能暂停，请再试一次" : "任务未能继续，请再试一次"));
    await Promise.all([syncWithCore(store, sessionId), loadSessionHistory(store, sessionId)]);
  } finally {
    // There may be a newer request, because a request to resume lasts as long as its run.
    store.set(requestsAtom, (all) => (all.get(sessionId) === kind ? removeMapKey(all, sessionId) : all));
  }
}
