// What the listeners know beside the shared cells: it lives as long as they are installed.
import type { Store } from "jotai/vanilla";
import type { RunIdentity } from "../../rules/run-identity.ts";
import { uiCopy } from "../../rules/ui-copy.ts";
import { currentWorkspaceIdAtom, sessionsByIdAtom, workspacesAtom } from "../../state/sessions.ts";

/** A call of a file tool whose result has not come yet. */
export interface PendingFileCall {
  path: string;
  sessionId: string;
  toolName: string;
  runId: string;
  /** Absent until the core has said whether the file was there. */
  existedBefore?: boolean;
}

export interface ListenerContext {
  readonly store: Store;
  /** On Windows paths are compared without regard to letter case. */
  readonly isWindows: boolean;
  /** The newest run of each session that has ended. */
  readonly completedRuns: Map<string, RunIdentity>;
  readonly fileCalls: Map<string, PendingFileCall>;
  /** Git commands under way that change files: tool use id to session. */
  readonly gitCalls: Map<string, string>;
  readonly workspaceFilesPaths: Map<string, string>;
  /** Questions and waiting messages settled since the start: an answer that was under way must not bring them back. */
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
