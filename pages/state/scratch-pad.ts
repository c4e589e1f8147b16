// The scratch pad: its content, whether it is saved, and where it is shown.
import { atom } from "jotai";
import type { Pieces, StoredPad } from "../rules/scratch-pad-patch.ts";
import { makeScratchTab, SCRATCH_TAB_ID } from "../rules/tabs.ts";
import { tabsAtom } from "./tabs.ts";

/** The text of the file when it was loaded. */
export const scratchPadSourceAtom = atom("");
/**
 * The editor's HTML, or null if nothing was written yet. It isn't updated while the person is typing, but when the pad
 * is saved, moved or closed.
 */
export const scratchPadContentAtom = atom<string | null>(null);
/** False until the file has been loaded. Before that there is no editor, so that nothing can overwrite the file. */
export const scratchPadLoadedAtom = atom(false);
/** The content of the file, or null if it isn't known. */
export const scratchPadStoredAtom = atom<StoredPad | null>(null);
export const scratchPadSaveFailsAtom = atom(false);

/** The content after an edit. It is only converted when it is needed, because that takes time. */
export interface ScratchPadEdit {
  toHtml(): string;
  toMarkdown(): Pieces;
}

export const scratchPadEditAtom = atom<ScratchPadEdit | null>(null);

/** Whether the pad is shown next to the session. In that case, it has no tab. */
export const scratchPadSplitOpenAtom = atom(false);

/** Moves the pad back to its tab, without switching to it. */
export const closeScratchPadSplitAtom = atom(null, (_get, set) => {
  set(scratchPadSplitOpenAtom, false);
  set(tabsAtom, (tabs) => (tabs.some(({ id }) => id === SCRATCH_TAB_ID) ? tabs : [makeScratchTab(), ...tabs]));
});
