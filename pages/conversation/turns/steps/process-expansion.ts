// Remembers which groups of steps are expanded. When a new run begins, all of them are collapsed, unless the person has
// set that they stay expanded.
import { atom, useAtom, useAtomValue, useStore } from "jotai";
import { createContext, use, useEffect } from "react";
import { setMapKey, setMember } from "../../../state/collections.ts";
import { processGroupsKeepExpandedAtom } from "../../../state/layout.ts";
import { runStateAtomFamily } from "../../../state/runs.ts";
import { sessionFamily, sessionMapAtom } from "../../../state/session-cells.ts";

interface OpenedGroups {
  /** The start of the run during which they were expanded. */
  startedAt?: number;
  keys: Set<string>;
}

const openedGroupsAtom = sessionMapAtom<OpenedGroups>();
const NOTHING: OpenedGroups = { keys: new Set() };

const openedAtomFamily = sessionFamily((sessionId) =>
  atom(
    (get) => get(openedGroupsAtom).get(sessionId) ?? NOTHING,
    (_get, set, opened: OpenedGroups) => set(openedGroupsAtom, (all) => setMapKey(all, sessionId, opened)),
  ),
);

const SessionContext = createContext("");
export const ProcessExpansionProvider = SessionContext.Provider;

export function useProcessExpansion(key: string): [isExpanded: boolean, setExpanded: (isExpanded: boolean) => void] {
  const [opened, setOpened] = useAtom(openedAtomFamily(use(SessionContext)));
  return [
    opened.keys.has(key),
    (isExpanded) => setOpened({ ...opened, keys: setMember(opened.keys, key, isExpanded) }),
  ];
}

/** Collapses the groups that were expanded during earlier runs. Called by the message list. */
export function useFreshExpansion(sessionId: string): void {
  const store = useStore();
  const keepsExpanded = useAtomValue(processGroupsKeepExpandedAtom);
  const startedAt = useAtomValue(runningSinceAtomFamily(sessionId));
  useEffect(() => {
    if (startedAt === undefined || keepsExpanded) return;
    const opened = store.get(openedAtomFamily(sessionId));
    if (opened.startedAt !== startedAt) store.set(openedAtomFamily(sessionId), { startedAt, keys: new Set<string>() });
  }, [store, sessionId, startedAt, keepsExpanded]);
}

/** Undefined if there is no run. */
const runningSinceAtomFamily = sessionFamily((sessionId) =>
  atom((get) => {
    const state = get(runStateAtomFamily(sessionId));
    return state?.running ? state.startedAt : undefined;
  }),
);
