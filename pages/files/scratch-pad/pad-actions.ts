// The actions that open and move the scratch pad.
import { atom } from "jotai";
import { SCRATCH_TAB_ID } from "../../rules/tabs.ts";
import { scratchPadSplitOpenAtom } from "../../state/scratch-pad.ts";
import { agentSessionsAtom, currentAgentSessionIdAtom } from "../../state/sessions.ts";
import { selectTabTargetAtom } from "../../state/tab-navigation.ts";
import { activeTabAtom, activeTabIdAtom, tabsAtom } from "../../state/tabs.ts";
import { pickSplitTargetTab, pickTargetSessionId } from "./pad-rules.ts";

export const targetSessionIdAtom = atom((get) => pickTargetSessionId(get(tabsAtom), get(activeTabAtom)));

/** Returns false if there is no session next to which the pad can be shown. */
export const moveScratchPadToSplitAtom = atom(null, (get, set): boolean => {
  const tabs = get(tabsAtom);
  const others = tabs.filter(({ id }) => id !== SCRATCH_TAB_ID);
  const target = pickSplitTargetTab(tabs, get(agentSessionsAtom), get(currentAgentSessionIdAtom));
  if (!target || others.length === tabs.length) return false;
  set(tabsAtom, others.includes(target) ? others : [...others, target]);
  set(activeTabIdAtom, target.id);
  set(selectTabTargetAtom, target);
  set(scratchPadSplitOpenAtom, true);
  return true;
});
