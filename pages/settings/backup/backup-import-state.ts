import { atom } from "jotai";

export const backupImportOpenAtom = atom(false);
/** A file that was opened with the program, for the dialog to read. */
export const backupImportFileAtom = atom<string | null>(null);
