// Keeps typed text that couldn't be saved before its form or page was closed, until the form is opened again. The text
// is kept in the page's storage, or in memory if it must not be stored.
const PREFIX = "velmora-draft:";
/** All accounts on a computer share the page's storage, and may have workspaces with the same names. */
const OWNER = "velmora-draft-owner";
const drafts = new Map<string, unknown>();

/** Applies to this window and those that it opens. */
export function setDraftOwner(account: string): void {
  try {
    localStorage.setItem(OWNER, account);
  } catch (error) {
    console.error("[页面存储] 无法记下草稿的账号:", error);
  }
}

/** Returns the key under which the draft of the current account is stored. */
export function draftKey(place: string): string {
  const owner = globalThis.localStorage?.getItem(OWNER);
  return owner ? `${PREFIX}${owner}:${place}` : PREFIX + place;
}

/** `stored` is the part of the draft that may be written to the page's storage: without keys and passwords, or null. */
export function keepDraft(place: string, draft: unknown, stored: unknown = draft): void {
  drafts.set(place, draft);
  try {
    if (stored) localStorage.setItem(draftKey(place), JSON.stringify(stored));
    // After this, only the stored draft is used, because another window may change or remove it.
    if (stored === draft) drafts.delete(place);
  } catch (error) {
    console.error(`[页面存储] 无法保留草稿 ${place}:`, error);
  }
}

export function readKeptDraft(place: string): unknown {
  if (drafts.has(place)) return drafts.get(place);
  try {
    return JSON.parse(localStorage.getItem(draftKey(place)) ?? "null");
  } catch {
    // Without storage, no draft was kept.
    return null;
  }
}

export function forgetKeptDraft(place: string): void {
  drafts.delete(place);
  globalThis.localStorage?.removeItem(draftKey(place));
}
