// Opens the palette with a search in the transcripts. Used by other parts of the window.
import { atom } from "jotai";
import { commandPaletteOpenAtom } from "../../state/navigation.ts";

/** The text to search for when the palette opens. Empty if it was opened without a search. */
export const wantedContentAtom = atom("");

export const searchContentAtom = atom(null, (_get, set, query: string) => {
  set(wantedContentAtom, query.trim());
  set(commandPaletteOpenAtom, true);
});
