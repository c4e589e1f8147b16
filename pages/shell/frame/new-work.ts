import { atom } from "jotai";
import { draftSessionIdsAtom, newWorkSessionIdAtom } from "../../state/sessions.ts";
import { activeTabAtom } from "../../state/tabs.ts";

/** The window shows a work that nobody has used yet. */
export const isNewWorkAtom = atom((get) => {
  const tab = get(activeTabAtom);
  if (!tab) return true;
  return (
    tab.type === "agent" && (get(draftSessionIdsAtom).has(tab.sessionId) || get(newWorkSessionIdAtom) === tab.sessionId)
  );
});
