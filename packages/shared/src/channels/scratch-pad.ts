// The page on which the user can write notes.
import { type ByChannel, request } from "./request.ts";

/**
 * A changed text, as a list of new pieces and of ranges of the text that was last loaded or saved. Also contains the
 * length of that text.
 */
export interface ScratchPadPatch {
  baseLength: number;
  pieces: (string | [from: number, to: number])[];
}

export const SCRATCH_PAD_REQUESTS = {
  loadScratchPad: request("scratch-pad:load").as<() => string>(0),
  /**
   * Returns false if the text couldn't be written. Also returns false if somebody else has changed it since `knownAt`,
   * which is when this page last loaded or saved it.
   */
  saveScratchPad:
    request("scratch-pad:save").as<(content: string | ScratchPadPatch, sentAt?: number, knownAt?: number) => boolean>(
      3,
    ),
  /** Returns the path of the written file. Without a file name, `dirPath` is the path of the file itself. */
  exportScratchPad:
    request("scratch-pad:export").as<(markdown: string, dirPath: string, filename?: string) => string>(3),
  /** Returns null if the user has cancelled. */
  chooseExportPath: request("scratch-pad:choose-export-path").as<(defaultName: string) => string | null>(1),
  copyImageToClipboard:
    request("scratch-pad:copy-image").as<(dataUrl: string) => { success: boolean; message?: string }>(1),
};

export type ScratchPadRequests = ByChannel<typeof SCRATCH_PAD_REQUESTS>;

export const SCRATCH_PAD_SYNC_SENDS = {
  /** For a page that is closing. Blocks it until the text is written, and returns whether that worked. */
  saveScratchPadSync: request("scratch-pad:save-sync").as<(content: string) => boolean>(1),
};

export type ScratchPadSyncSends = ByChannel<typeof SCRATCH_PAD_SYNC_SENDS>;
