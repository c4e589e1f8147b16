// The user's one page of notes.
import { type ByChannel, request } from "./request.ts";

/**
 * A text that consists of new pieces and of ranges of the text that was last loaded or saved, with the length of that
 * one.
 */
export interface ScratchPadPatch {
  baseLength: number;
  pieces: (string | [from: number, to: number])[];
}

export const SCRATCH_PAD_REQUESTS = {
  loadScratchPad: request("scratch-pad:load").as<() => string>(0),
  /**
   * False when it could not be written, or when somebody else has written the text since `knownAt`, when this page last
   * loaded or saved it.
   */
  saveScratchPad:
    request("scratch-pad:save").as<(content: string | ScratchPadPatch, sentAt?: number, knownAt?: number) => boolean>(
      3,
    ),
  /** Without a file name, `dirPath` names the file itself. Gives the path written. */
  exportScratchPad:
    request("scratch-pad:export").as<(markdown: string, dirPath: string, filename?: string) => string>(3),
  /** Null when the user cancelled. */
  chooseExportPath: request("scratch-pad:choose-export-path").as<(defaultName: string) => string | null>(1),
  copyImageToClipboard:
    request("scratch-pad:copy-image").as<(dataUrl: string) => { success: boolean; message?: string }>(1),
};

export type ScratchPadRequests = ByChannel<typeof SCRATCH_PAD_REQUESTS>;

export const SCRATCH_PAD_SYNC_SENDS = {
  /** For a page that is closing: stands still until the text is written, and says whether it was. */
  saveScratchPadSync: request("scratch-pad:save-sync").as<(content: string) => boolean>(1),
};

export type ScratchPadSyncSends = ByChannel<typeof SCRATCH_PAD_SYNC_SENDS>;
