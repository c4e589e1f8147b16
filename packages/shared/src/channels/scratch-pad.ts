// The user's one page of notes.

export const SCRATCH_PAD_IPC_CHANNELS = {
  LOAD: "scratch-pad:load",
  SAVE: "scratch-pad:save",
  EXPORT: "scratch-pad:export",
  CHOOSE_EXPORT_PATH: "scratch-pad:choose-export-path",
  COPY_IMAGE: "scratch-pad:copy-image",
  SAVE_SYNC: "scratch-pad:save-sync",
} as const;

/** A text made of new pieces, and of ranges of the text that was last loaded or saved. That one had this length. */
export interface ScratchPadPatch {
  baseLength: number;
  pieces: (string | [from: number, to: number])[];
}

export interface ScratchPadRequests {
  "scratch-pad:load": { args: []; reply: string };
  /** False when it could not be written. */
  "scratch-pad:save": { args: [content: string | ScratchPadPatch, sentAt?: number]; reply: boolean };
  /** Without a file name, the folder path names the file itself. Gives the path written. */
  "scratch-pad:export": { args: [markdown: string, dirPath: string, filename?: string]; reply: string };
  "scratch-pad:choose-export-path": { args: [defaultName: string]; reply: string | null };
  "scratch-pad:copy-image": { args: [dataUrl: string]; reply: { success: boolean; message?: string } };
}

export interface ScratchPadSyncSends {
  "scratch-pad:save-sync": { args: [content: string]; reply: boolean };
}
