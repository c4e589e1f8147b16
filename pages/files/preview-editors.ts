// The state of the files that are edited or read in previews.
import { RecentMap } from "../rules/recent-map.ts";
import { onSessionForgotten } from "../state/session-cells.ts";
import { dropSessionPreviewContent } from "./preview-contents.ts";

export interface ScrollOffsets {
  top: number;
  left: number;
}

/** The editors of files, which live longer than the previews that show them. */
const editors = new RecentMap<PreviewEditor>(100);

interface PreviewEditor {
  readonly state: { editing: boolean };
  moveTo(path: string, cacheKey: string): void;
  /** Saves a last time. */
  leave(): void;
}

export const getEditor = (sessionId: string, cacheKey: string) => editors.get(sessionId, cacheKey);

export function storeEditor(sessionId: string, cacheKey: string, editor: PreviewEditor): void {
  editors.set(editor, sessionId, cacheKey);
}

export const dropEditor = (sessionId: string, cacheKey: string) => editors.delete(sessionId, cacheKey);

// --- Scroll positions
// --------------------------------------------------------------------------------------------------

/** The variant distinguishes several views of the same file. */
const scrollPositions = new Map<string, Map<string, ScrollOffsets>>();

const viewOf = (filePath: string, variant: string) => JSON.stringify([filePath, variant]);

export function getPreviewScroll(sessionId: string, filePath: string, variant: string): ScrollOffsets | undefined {
  return scrollPositions.get(sessionId)?.get(viewOf(filePath, variant));
}

/** If `offsets` is undefined, the position is deleted. */
export function storePreviewScroll(
  sessionId: string,
  filePath: string,
  variant: string,
  offsets: ScrollOffsets | undefined,
): void {
  const positions = scrollPositions.get(sessionId) ?? new Map<string, ScrollOffsets>();
  scrollPositions.set(sessionId, positions);
  if (offsets) positions.set(viewOf(filePath, variant), offsets);
  else positions.delete(viewOf(filePath, variant));
}

// --- The end of a session
// ----------------------------------------------------------------------------------------------

/** Deletes the state of all files of the session. Unsaved text is saved first. */
export function purgeSessionPreviewCaches(sessionId: string): void {
  scrollPositions.delete(sessionId);
  dropSessionPreviewContent(sessionId);
  for (const editor of editors.drop(sessionId)) editor.leave();
}

onSessionForgotten((_set, sessionId) => purgeSessionPreviewCaches(sessionId));
