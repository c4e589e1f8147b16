// The edited files whose latest text isn't saved yet. Components aren't unmounted when a page is closed, so the files
// are saved from here.

import { isSameOrInside } from "../rules/paths.ts";

/** "asked" means that the person has to choose between two versions of the file first. */
export type SaveOutcome = "saved" | "failed" | "asked";

interface UnsavedDraft {
  readonly sessionId: string;
  readonly hasChanges: boolean;
  /** Returns the text to save, or undefined if everything is saved. */
  unsaved(): { filePath: string; content: string } | undefined;
  saveNow(): Promise<SaveOutcome>;
  /** Blocks the page until the text is saved. */
  saveAtOnce(): void;
}

const drafts = new Set<UnsavedDraft>();

export function markUnsaved(draft: UnsavedDraft): void {
  for (const other of drafts) if (!other.hasChanges) drafts.delete(other);
  drafts.add(draft);
  addEventListener("beforeunload", saveAll);
}

/** Returns the latest text of a file if it is being edited. */
export function getUnsavedText(path: string): string | undefined {
  return [...drafts].map((draft) => draft.unsaved()).find((text) => text?.filePath === path)?.content;
}

/** Saves all drafts, or only those in a file or folder that is about to be moved or deleted. */
export function saveUnsavedDrafts(place?: string): Promise<SaveOutcome[]> {
  const isWanted = (draft: UnsavedDraft) => !place || isSameOrInside(place, draft.unsaved()?.filePath ?? "");
  return Promise.all([...drafts].filter(isWanted).map((draft) => draft.saveNow()));
}

const saveAll = () => saveAtOnce();

/** Saves the drafts of one session, or all, and blocks the page until that is done. */
export function saveAtOnce(sessionId?: string): void {
  for (const draft of drafts) if (!sessionId || draft.sessionId === sessionId) draft.saveAtOnce();
}
