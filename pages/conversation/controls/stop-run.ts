import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { batch } from "../../state/batch.ts";
import { setMember } from "../../state/collections.ts";
import { runStateAtomFamily, stoppedByUserAtom } from "../../state/runs.ts";
import { loadSessionHistory } from "../history.ts";
import { syncWithCore } from "../sending/sync-with-core.ts";

/**
 * Ends the session's run. The session is immediately shown as idle. Its waiting messages aren't sent until the person
 * sends another one.
 */
export async function stopSessionRun(store: Store, sessionId: string): Promise<void> {
  const runState = runStateAtomFamily(sessionId);
  const before = store.get(runState);
  const wasStopped = store.get(stoppedByUserAtom).has(sessionId);
  const stopped = before?.running ? { ...before, running: false } : before;
  batch(store, (_get, set) => {
    set(stoppedByUserAtom, (ids) => setMember(ids, sessionId, true));
    set(runState, stopped);
  });
  try {
    await pageBridge.stopAgent(sessionId);
    // A run in progress reports its end, after which the page reads the history. One that was paused doesn't.
    if (!before?.running) await loadSessionHistory(store, sessionId);
  } catch (error) {
    // Both values are changed together. Otherwise the session would look idle for a moment, and the next waiting
    // message would be sent.
    batch(store, (_get, set) => {
      set(stoppedByUserAtom, (ids) => setMember(ids, sessionId, wasStopped));
      set(runState, (state) => (state === stopped ? before : state));
    });
    toast.error(getIpcErrorMessage(error, "任务未能停止，请再试一次"));
    await syncWithCore(store, sessionId);
  }
}
