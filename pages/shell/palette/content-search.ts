// Starts the palette with a search in what was said in sessions, from elsewhere in the window.
import { atom } from "jotai";
import { commandPaletteOpenAtom } from "../../state/navigation.ts";

/** What the palette searches for as soon as it opens; empty if it was opened by itself. */
export const wantedContentAtom = atom("");

export const searchContentAtom = atom(null, (_get, set, query: string) => {
  set(wantedContentAtom, query.trim());
  set(commandPaletteOpenAtom, true);
});
