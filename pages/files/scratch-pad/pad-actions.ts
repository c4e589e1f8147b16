// The actions that open, load and move the scratch pad.
import { atom } from "jotai";
import { describeStored, PASTED_PICTURE } from "../../rules/scratch-pad-patch.ts";
import { SCRATCH_TAB_ID } from "../../rules/tabs.ts";
import {
  scratchPadLoadedAtom,
  scratchPadSourceAtom,
  scratchPadSplitOpenAtom,
  scratchPadStoredAtom,
} from "../../state/scratch-pad.ts";
import { agentSessionsAtom, currentAgentSessionIdAtom } from "../../state/sessions.ts";
import { selectTabTargetAtom } from "../../state/tab-navigation.ts";
import { activeTabAtom, activeTabIdAtom, tabsAtom } from "../../state/tabs.ts";
import { pickSplitTargetTab, pickTargetSessionId } from "./pad-rules.ts";

/** Rejects if the file exists but can't be read. */
export const loadScratchPadAtom = atom(null, async (get, set) => {
  if (get(scratchPadLoadedAtom)) return;
  const markdown = await pageBridge.loadScratchPad();
  // The file may have been loaded by an earlier call in the meantime, and the person may already be writing.
  if (get(scratchPadLoadedAtom)) return;
  set(scratchPadSourceAtom, markdown);
  set(scratchPadStoredAtom, describeStored(markdown.split(PASTED_PICTURE)));
  set(scratchPadLoadedAtom, true);
});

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
