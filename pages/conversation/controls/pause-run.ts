import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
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
 * True while a pause or a continuation is being asked for. The request to continue only returns when the run ends, so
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

/** Removes the failure at the end, since the run goes on. The core removes it as well. */
function withoutFailure(messages: SDKMessage[]): SDKMessage[] {
  const last = messages.at(-1);
  return last?.type === "assistant" && last.error ? messages.slice(0, -1) : messages;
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
    // A later pause may have replaced this request, which lasts as long as its run.
    store.set(requestsAtom, (all) => (all.get(sessionId) === kind ? removeMapKey(all, sessionId) : all));
  }
}
