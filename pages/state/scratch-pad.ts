// The person's one page of notes: what it holds, whether that is safe on disk, and where it is shown.
import { atom } from "jotai";
import type { Pieces, StoredPad } from "../rules/scratch-pad-patch.ts";
import { makeScratchTab, SCRATCH_TAB_ID } from "../rules/tabs.ts";
import { tabsAtom } from "./tabs.ts";

/** The file's text when it was read. */
export const scratchPadSourceAtom = atom("");
/**
 * The editor's HTML; null until something has been written. While the person types it lags behind: it is brought up to
 * date when the pad is saved, moved or closed.
 */
export const scratchPadContentAtom = atom<string | null>(null);
/** False until the file has been read. Before that there is no editor, and so nothing that could replace the file. */
export const scratchPadLoadedAtom = atom(false);
/** What the file holds; null while that is not known for sure. */
export const scratchPadStoredAtom = atom<StoredPad | null>(null);
export const scratchPadSaveFailsAtom = atom(false);

/** The pad after one edit. Converting it takes time, so that is done only when somebody needs the text. */
export interface ScratchPadEdit {
  toHtml(): string;
  toMarkdown(): Pieces;
}

export const scratchPadEditAtom = atom<ScratchPadEdit | null>(null);

/** The pad stands beside the session, and has no tab meanwhile. */
export const scratchPadSplitOpenAtom = atom(false);

/** Moves the pad back into its tab, without making that the active one. */
export const closeScratchPadSplitAtom = atom(null, (_get, set) => {
  set(scratchPadSplitOpenAtom, false);
  set(tabsAtom, (tabs) => (tabs.some(({ id }) => id === SCRATCH_TAB_ID) ? tabs : [makeScratchTab(), ...tabs]));
});
