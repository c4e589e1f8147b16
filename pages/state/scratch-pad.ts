// Where the scratch pad is shown.
import { atom } from "jotai";
import { makeScratchTab, SCRATCH_TAB_ID } from "../rules/tabs.ts";
import { tabsAtom } from "./tabs.ts";

/** Whether the pad is shown next to the session. In that case, it has no tab. */
export const scratchPadSplitOpenAtom = atom(false);

/** Moves the pad back to its tab, without switching to it. */
export const closeScratchPadSplitAtom = atom(null, (_get, set) => {
  set(scratchPadSplitOpenAtom, false);
  set(tabsAtom, (tabs) => (tabs.some(({ id }) => id === SCRATCH_TAB_ID) ? tabs : [makeScratchTab(), ...tabs]));
});
