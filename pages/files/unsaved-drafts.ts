// The edited files whose latest text is not on disk yet. A page that closes unmounts nothing, so they are written from
// here.

import { isSameOrInside } from "../rules/paths.ts";

/** "asked": the person has to choose first between two versions of the file. */
export type SaveOutcome = "saved" | "failed" | "asked";

interface UnsavedDraft {
  readonly sessionId: string;
  readonly hasChanges: boolean;
  /** The text that is to be written, or undefined if everything is saved. */
  unsaved(): { filePath: string; content: string } | undefined;
  saveNow(): Promise<SaveOutcome>;
  /** Blocks the page until the text is written. */
  saveAtOnce(): void;
}

const drafts = new Set<UnsavedDraft>();

export function markUnsaved(draft: UnsavedDraft): void {
  for (const other of drafts) if (!other.hasChanges) drafts.delete(other);
  drafts.add(draft);
  addEventListener("beforeunload", saveAll);
}

/** The newest text of a file that the person may be editing. */
export function getUnsavedText(path: string): string | undefined {
  return [...drafts].map((draft) => draft.unsaved()).find((text) => text?.filePath === path)?.content;
}

/** Saves all drafts, or those in a place that is about to be moved or deleted. For callers that can wait. */
export function saveUnsavedDrafts(place?: string): Promise<SaveOutcome[]> {
  const isWanted = (draft: UnsavedDraft) => !place || isSameOrInside(place, draft.unsaved()?.filePath ?? "");
  return Promise.all([...drafts].filter(isWanted).map((draft) => draft.saveNow()));
}

const saveAll = () => saveAtOnce();

/** Saves the drafts of one session, or of all, and blocks the page until that is done. */
export function saveAtOnce(sessionId?: string): void {
  for (const draft of drafts) if (!sessionId || draft.sessionId === sessionId) draft.saveAtOnce();
}
