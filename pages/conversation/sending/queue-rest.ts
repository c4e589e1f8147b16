// After a message could not be sent, the page must not go on with the next one, or try again and again by itself. The
// queue rests until a run of the session has ended, also one that the person starts with another message, or until the
// person touches the queue.
import { atom, type Getter, type Setter } from "jotai";
import { removeMapKey, setMapKey } from "../../state/collections.ts";
import { sessionSendCounterAtom } from "../../state/runs.ts";
import { sessionFamily, sessionMapAtom } from "../../state/session-cells.ts";

/** The count of ended runs at which each queue came to rest. */
const restsAtom = sessionMapAtom<number>("session");

const endedRuns = (get: Getter, sessionId: string) => get(sessionSendCounterAtom).get(sessionId) ?? 0;

export const isQueueRestingAtomFamily = sessionFamily((sessionId) =>
  atom((get) => get(restsAtom).get(sessionId) === endedRuns(get, sessionId)),
);

export function letQueueRest({ get, set }: { get: Getter; set: Setter }, sessionId: string): void {
  set(restsAtom, (rests) => setMapKey(rests, sessionId, endedRuns(get, sessionId)));
}

export function letQueueGoOn({ set }: { set: Setter }, sessionId: string): void {
  set(restsAtom, (rests) => removeMapKey(rests, sessionId));
}
