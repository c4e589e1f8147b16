// The edited files whose latest text isn't saved yet, for all that reads or moves files.
import type { SaveOutcome } from "../drafts/auto-save.ts";
import { isSameOrInside } from "../rules/paths.ts";

interface UnsavedDraft {
  readonly hasChanges: boolean;
  /** Returns the text to save, or undefined if everything is saved. */
  unsaved(): { filePath: string; content: string } | undefined;
  saveNow(): Promise<SaveOutcome>;
}

const drafts = new Set<UnsavedDraft>();

export function markUnsaved(draft: UnsavedDraft): void {
  for (const other of drafts) if (!other.hasChanges) drafts.delete(other);
  drafts.add(draft);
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
