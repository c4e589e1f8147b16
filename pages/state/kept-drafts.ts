// Typed text that could not be saved before its form or its page closed. It waits until the place where it was typed is
// opened again: in the page's storage, to outlast the page, or else here.
const PREFIX = "velmora-draft:";
/** The accounts of one machine share the page's storage, and each has workspaces of the same names. */
const OWNER = "velmora-draft-owner";
const drafts = new Map<string, unknown>();

/** For this window and those that it opens. */
export function setDraftOwner(account: string): void {
  try {
    localStorage.setItem(OWNER, account);
  } catch (error) {
    console.error("[页面存储] 无法记下草稿的账号:", error);
  }
}

/** Under which the draft of this account is stored. */
export function draftKey(place: string): string {
  const owner = globalThis.localStorage?.getItem(OWNER);
  return owner ? `${PREFIX}${owner}:${place}` : PREFIX + place;
}

/** `stored` is what may go into the page's storage: the draft without keys and passwords, or null. */
export function keepDraft(place: string, draft: unknown, stored: unknown = draft): void {
  drafts.set(place, draft);
  try {
    if (stored) localStorage.setItem(draftKey(place), JSON.stringify(stored));
    // From now on only the storage counts: another window may continue the draft, and end it.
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
    // Without storage nothing was kept.
    return null;
  }
}

export function forgetKeptDraft(place: string): void {
  drafts.delete(place);
  globalThis.localStorage?.removeItem(draftKey(place));
}
