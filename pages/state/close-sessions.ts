import { atom } from "jotai";
import { closeTab } from "../rules/tabs.ts";
import { setMember } from "./collections.ts";
import { runningSessionIdsAtom } from "./runs.ts";
import { forgetSessionsAtom } from "./session-cells.ts";
import {
  currentAgentSessionIdAtom,
  deletedSessionIdsAtom,
  recentMenuIdsAtom,
  recentSessionIdsAtom,
} from "./sessions.ts";
import { selectTabTargetAtom } from "./tab-navigation.ts";
import { activeTabIdAtom, tabsAtom } from "./tabs.ts";

/** Closes the tabs of sessions that were removed from the list, and deletes the page's state of them. */
export const closeSessionsAtom = atom(null, (get, set, ids: Iterable<string>, { deleted = false } = {}) => {
  const gone = new Set(ids);
  let open = { tabs: get(tabsAtom), activeTabId: get(activeTabIdAtom) };
  for (const id of gone) open = closeTab(open.tabs, open.activeTabId, id);
  if (open.tabs !== get(tabsAtom)) {
    set(tabsAtom, open.tabs);
    set(activeTabIdAtom, open.activeTabId);
    set(selectTabTargetAtom, open.tabs.find((tab) => tab.id === open.activeTabId) ?? null);
  }
  set(currentAgentSessionIdAtom, (id) => (id !== null && gone.has(id) ? null : id));
  if (deleted) {
    for (const id of gone) set(deletedSessionIdsAtom, (deletedIds) => setMember(deletedIds, id, true));
    const isLeft = (id: string) => !gone.has(id);
    set(recentMenuIdsAtom, (recent) => recent.filter(isLeft));
    set(recentSessionIdsAtom, (recent) => recent.filter(isLeft));
  }
  // An archived session may still be running, so its run state is kept until it is restored.
  const running = get(runningSessionIdsAtom);
  set(
    forgetSessionsAtom,
    [...gone].filter((id) => deleted || !running.has(id)),
    deleted,
  );
});
