// The edited files whose latest text isn't saved yet, for all that reads or moves files.
import type { SaveOutcome } from "../drafts/auto-save.ts";
import { baseName } from "../rules/paths.ts";

interface UnsavedDraft {
  /** The session beside which the file is edited. Without it, the page may not write the file. */
  readonly sessionId: string;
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

export function saveUnsavedDrafts(): Promise<SaveOutcome[]> {
  return Promise.all([...drafts].map((draft) => draft.saveNow()));
}

/**
 * Saves the texts that couldn't be saved any more after a file is moved or a session goes. Rejects with a message for
 * the person if one of them can't be saved, unless its file is deleted anyway.
 */
export async function saveBeforeLeaving(
  isLeft: (filePath: string, sessionId: string) => boolean,
  isDeleted: (filePath: string) => boolean = () => false,
): Promise<void> {
  const saves = [...drafts].map(async (draft) => {
    const path = draft.unsaved()?.filePath;
    if (path === undefined || !isLeft(path, draft.sessionId)) return;
    if ((await draft.saveNow()) === "saved" || isDeleted(path)) return;
    throw new Error(`“${baseName(path)}”里的修改没能保存。先保存或撤销它们，再试一次`);
  });
  await Promise.all(saves);
}
