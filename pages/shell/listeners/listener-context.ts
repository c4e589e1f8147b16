// The state of the listeners, besides the shared cells. It exists as long as they are installed.
import type { Store } from "jotai/vanilla";
import type { RunIdentity } from "../../rules/run-identity.ts";
import { uiCopy } from "../../rules/ui-copy.ts";
import { currentWorkspaceIdAtom, sessionsByIdAtom, workspacesAtom } from "../../state/sessions.ts";

/** A call of a file tool without a result. */
export interface PendingFileCall {
  path: string;
  sessionId: string;
  toolName: string;
  runId: string;
  /** Undefined until the core has responded whether the file existed. */
  existedBefore?: boolean;
}

export interface ListenerContext {
  readonly store: Store;
  /** On Windows, paths are compared case-insensitively. */
  readonly isWindows: boolean;
  /** The latest ended run of each session. */
  readonly completedRuns: Map<string, RunIdentity>;
  readonly fileCalls: Map<string, PendingFileCall>;
  /** The running git commands that change files. Maps the id of the tool call to the session. */
  readonly gitCalls: Map<string, string>;
  readonly workspaceFilesPaths: Map<string, string>;
  /**
   * The questions and queued messages that were removed since the start. A response that was requested earlier must not
   * add them again.
   */
  readonly settledIds: Set<string>;
}

export function createListenerContext(store: Store, isWindows: boolean): ListenerContext {
  return {
    store,
    isWindows,
    completedRuns: new Map(),
    fileCalls: new Map(),
    gitCalls: new Map(),
    workspaceFilesPaths: new Map(),
    settledIds: new Set(),
  };
}

export function titleOfSession({ store }: ListenerContext, sessionId: string): string {
  return store.get(sessionsByIdAtom).get(sessionId)?.title || uiCopy.unnamedSession;
}

export function workspaceOfSession({ store }: ListenerContext, sessionId: string) {
  const id = store.get(sessionsByIdAtom).get(sessionId)?.workspaceId ?? store.get(currentWorkspaceIdAtom);
  return store.get(workspacesAtom).find((workspace) => workspace.id === id);
}
