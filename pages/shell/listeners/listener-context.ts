// The state of the listeners, besides the shared cells. It exists as long as they are installed.
import type { Store } from "jotai/vanilla";
import type { RunIdentity } from "../../rules/run-identity.ts";
import { uiCopy } from "../../rules/ui-copy.ts";
import { sessionsByIdAtom } from "../../state/sessions.ts";

export interface ListenerContext {
  readonly store: Store;
  /** The latest ended run of each session. */
  readonly completedRuns: Map<string, RunIdentity>;
  /** The calls of running git commands that change files. */
  readonly gitCalls: Set<string>;
  /**
   * The questions and queued messages that were removed since the start. A response that was requested earlier must not
   * add them again.
   */
  readonly settledIds: Set<string>;
}

export function createListenerContext(store: Store): ListenerContext {
  return {
    store,
    completedRuns: new Map(),
    gitCalls: new Set(),
    settledIds: new Set(),
  };
}

export function titleOfSession({ store }: ListenerContext, sessionId: string): string {
  return store.get(sessionsByIdAtom).get(sessionId)?.title || uiCopy.unnamedSession;
}
