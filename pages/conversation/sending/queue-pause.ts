// After a message couldn't be sent, the page must not send the next one or try again by itself. So the queue is paused
// until another run of the session has ended, or until the person changes the queue.
import { atom, type Getter, type Setter } from "jotai";
import { removeMapKey, setMapKey } from "../../state/collections.ts";
import { sessionSendCounterAtom } from "../../state/runs.ts";
import { sessionFamily, sessionMapAtom } from "../../state/session-cells.ts";

/** The number of ended runs when each queue was paused. */
const pausesAtom = sessionMapAtom<number>("session");

const endedRuns = (get: Getter, sessionId: string) => get(sessionSendCounterAtom).get(sessionId) ?? 0;

export const isQueuePausedAtomFamily = sessionFamily((sessionId) =>
  atom((get) => get(pausesAtom).get(sessionId) === endedRuns(get, sessionId)),
);

export function pauseQueue({ get, set }: { get: Getter; set: Setter }, sessionId: string): void {
  set(pausesAtom, (pauses) => setMapKey(pauses, sessionId, endedRuns(get, sessionId)));
}

export function resumeQueue({ set }: { set: Setter }, sessionId: string): void {
  set(pausesAtom, (pauses) => removeMapKey(pauses, sessionId));
}
