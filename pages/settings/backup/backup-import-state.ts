import { atom } from "jotai";

export const backupImportOpenAtom = atom(false);
/** The path of a file that was opened with the program and that the dialog should read. */
export const backupImportFileAtom = atom<string | null>(null);
