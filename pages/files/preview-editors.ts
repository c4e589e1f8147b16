// The state of the files that are edited or read in previews, and the order in which changes are saved. When the state
// of a session is deleted, its epoch is increased, and operations that started before that have no effect any more.

import { oneAtATimeByKey } from "@velmora/shared/utils/one-at-a-time.ts";
import { RecentMap } from "../rules/recent-map.ts";
import { onSessionForgotten } from "../state/session-cells.ts";
import { dropSessionPreviewContent } from "./preview-contents.ts";
import { saveAtOnce } from "./unsaved-drafts.ts";

export interface ScrollOffsets {
  top: number;
  left: number;
}

/** The file that a draft is based on, and to which it is saved. */
export interface EditedFile {
  path: string;
  /** The text of the file with its byte-order mark and its original line endings. */
  raw: string;
  stamp: string;
}

export interface PreviewEditorState {
  editing: boolean;
  /** Whether Markdown is edited as plain text. */
  sourceMode: boolean;
  draft: string;
  /** The last known text on disk. */
  lastSavedDraft: string;
  file?: EditedFile;
  richScroll: ScrollOffsets;
  sourceScroll: ScrollOffsets;
  /** In the format of the rich editor. */
  richSelection: object | null;
  sourceSelection: { start: number; end: number } | null;
}

const TOP: ScrollOffsets = { top: 0, left: 0 };

export function createPreviewEditorState(draft = ""): PreviewEditorState {
  return {
    editing: false,
    sourceMode: false,
    draft,
    lastSavedDraft: draft,
    richScroll: TOP,
    sourceScroll: TOP,
    richSelection: null,
    sourceSelection: null,
  };
}

const editors = new RecentMap<PreviewEditorState>(100);

/** Returns a copy. To change the state, store it again. */
export function getPreviewEditorState(sessionId: string, cacheKey: string): PreviewEditorState | undefined {
  const state = editors.get(sessionId, cacheKey);
  return state && copyOf(state);
}

export function storePreviewEditorState(sessionId: string, cacheKey: string, state: PreviewEditorState): void {
  editors.set(copyOf(state), sessionId, cacheKey);
}

/** Copies everything but the texts: copying a long text with every key press would slow down typing. */
function copyOf({ draft, lastSavedDraft, file, ...places }: PreviewEditorState): PreviewEditorState {
  return { ...structuredClone(places), draft, lastSavedDraft, ...(file && { file: { ...file } }) };
}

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

// --- Epochs and saving
// -------------------------------------------------------------------------------------------------

const epochs = new Map<string, number>();

export function getSessionPreviewEpoch(sessionId: string): number {
  return epochs.get(sessionId) ?? 0;
}

export function bumpSessionPreviewEpoch(sessionId: string): void {
  epochs.set(sessionId, getSessionPreviewEpoch(sessionId) + 1);
  editors.drop(sessionId);
}

const inTurn = oneAtATimeByKey();

/** Runs the saves of one file one after another. */
export function runSerializedPreviewSave<Result>(
  sessionId: string,
  cacheKey: string,
  save: () => Promise<Result>,
): Promise<Result> {
  return inTurn(JSON.stringify([sessionId, cacheKey]), save);
}

/** Deletes the state of all files of the session. Unsaved text is saved first. */
export function purgeSessionPreviewCaches(sessionId: string): void {
  saveAtOnce(sessionId);
  scrollPositions.delete(sessionId);
  dropSessionPreviewContent(sessionId);
  bumpSessionPreviewEpoch(sessionId);
}

onSessionForgotten((_set, sessionId) => purgeSessionPreviewCaches(sessionId));
