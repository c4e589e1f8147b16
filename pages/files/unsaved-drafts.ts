// The edited files whose latest text is not on disk yet. A page that closes unmounts nothing, so they are written from here.

import { isSameOrInside } from "../rules/paths.ts";

/** "asked": the person has to choose first between two versions of the file. */
export type SaveOutcome = "saved" | "failed" | "asked";

interface UnsavedDraft {
  readonly sessionId: string;
  readonly hasChanges: boolean;
  /** As it would be written; nothing once there is nothing to write any more. */
  unsaved(): { filePath: string; content: string } | undefined;
  saveNow(): Promise<SaveOutcome>;
  /** The page stands still until it is done. */
  saveAtOnce(): void;
}

const drafts = new Set<UnsavedDraft>();

export function markUnsaved(draft: UnsavedDraft): void {
  for (const other of drafts) if (!other.hasChanges) drafts.delete(other);
  drafts.add(draft);
  addEventListener("beforeunload", saveAll);
}

/** For whoever reads a file that the person may have edited a moment ago. */
export function getUnsavedText(path: string): string | undefined {
  return [...drafts].map((draft) => draft.unsaved()).find((text) => text?.filePath === path)?.content;
}

/** For a page that closes of its own accord, and can wait; or for a file or folder that is about to leave its place. */
export function saveUnsavedDrafts(place?: string): Promise<SaveOutcome[]> {
  const isWanted = (draft: UnsavedDraft) => !place || isSameOrInside(place, draft.unsaved()?.filePath ?? "");
  return Promise.all([...drafts].filter(isWanted).map((draft) => draft.saveNow()));
}

const saveAll = () => saveAtOnce();

/** Of one work, or of all. */
export function saveAtOnce(sessionId?: string): void {
  for (const draft of drafts) if (!sessionId || draft.sessionId === sessionId) draft.saveAtOnce();
}
