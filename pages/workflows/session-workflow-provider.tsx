// Keeps the drafts and runs of the visible session up to date, for the cards in the conversation and the bar with
// background tasks.
import { useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { createContext, type ReactNode, use, useEffect, useMemo, useRef } from "react";
import { sessionWorkflowRunsAtom } from "../conversation/delegation/background-run-status.ts";
import { getIpcErrorMessage } from "../rules/errors.ts";
import { sameList, setMapKey } from "../state/collections.ts";
import { workspaceFilesVersionAtom } from "../state/files.ts";
import {
  pendingAskUserRequestsAtom,
  pendingPermissionRequestsAtom,
  pendingPlanApprovalsAtom,
} from "../state/requests.ts";
import { keepValuesOfAtom, type SessionWorkflows, sessionWorkflowsAtom, sessionWorkflowsAtomFamily } from "./cells.ts";
import { createOrderedLoads } from "./ordered-loads.ts";

/**
 * The lists themselves are in `sessionWorkflowsAtomFamily`, so that only the components that use them are rendered
 * again.
 */
export interface SessionWorkflowScope {
  sessionId: string;
  /** Adds a text to the composer. */
  onCompose(text: string): void;
  /** If undefined, a step's conversation opens in a tab. */
  onOpenSession?(sessionId: string): void;
}

const SessionWorkflowContext = createContext<SessionWorkflowScope | null>(null);

/** Returns null outside of a session's page. */
export const useSessionWorkflowScope = () => use(SessionWorkflowContext);

interface ProviderProps extends SessionWorkflowScope {
  enabled?: boolean;
  children: ReactNode;
}

export function SessionWorkflowProvider({
  sessionId,
  onCompose,
  onOpenSession,
  enabled = true,
  children,
}: ProviderProps) {
  const store = useStore();
  useEffect(() => (enabled ? followWorkflows(store, sessionId) : undefined), [store, sessionId, enabled]);
  const latestCompose = useRef(onCompose);
  useEffect(() => {
    latestCompose.current = onCompose;
  });
  const scope = useMemo(
    () => (enabled ? { sessionId, onOpenSession, onCompose: (text: string) => latestCompose.current(text) } : null),
    [sessionId, onOpenSession, enabled],
  );
  return <SessionWorkflowContext value={scope}>{children}</SessionWorkflowContext>;
}

function followWorkflows(store: Store, sessionId: string): () => void {
  const current = () => store.get(sessionWorkflowsAtomFamily(sessionId));
  const show = (change: Partial<SessionWorkflows>) => {
    const before = current();
    const after = { ...before, ...change };
    if (sameList(Object.values(before), Object.values(after))) return;
    store.set(sessionWorkflowsAtom, (all) => setMapKey(all, sessionId, after));
    store.set(sessionWorkflowRunsAtom, (all) => setMapKey(all, sessionId, after.runs));
  };
  const loads = createOrderedLoads(
    () => Promise.all([pageBridge.listWorkflowRuns(sessionId), pageBridge.listWorkflowDrafts(sessionId)]),
    ([runs, drafts]) => {
      store.set(keepValuesOfAtom, sessionId, drafts);
      const newestFirst = runs.toSorted((a, b) => b.startedAt - a.startedAt);
      show({ runs: keepSame(current().runs, newestFirst), drafts: keepSame(current().drafts, drafts), error: "" });
    },
    (error) => show({ error: getIpcErrorMessage(error, String(error)) }),
  );
  const requestCells = [pendingAskUserRequestsAtom, pendingPermissionRequestsAtom, pendingPlanApprovalsAtom];
  const subscriptions = [
    pageBridge.onWorkflowChanged((changed) => changed === sessionId && loads.start()),
    ...requestCells.map((cell) => store.sub(cell, loads.start)),
    // A card only names the results that are still there.
    store.sub(workspaceFilesVersionAtom, () => {
      if (current().runs.some(({ artifacts }) => artifacts.length > 0)) loads.start();
    }),
  ];
  loads.start();
  return () => {
    loads.end();
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}

/** Keeps the previous objects of items that haven't changed, so that their cards aren't rendered again. */
function keepSame<Item extends { id: string }>(before: readonly Item[], loaded: readonly Item[]): readonly Item[] {
  const known = new Map(before.map((item) => [item.id, item]));
  const after = loaded.map((item) => {
    const old = known.get(item.id);
    return old && JSON.stringify(old) === JSON.stringify(item) ? old : item;
  });
  return sameList(before, after) ? before : after;
}
