// Typed text that could not be saved before its form or its page closed. It waits until the place where it was typed is opened
// again: in the page's storage, to outlast the page, and here, should the disk be full.
const PREFIX = "velmora-draft:";
const drafts = new Map<string, unknown>();

/** Keys and passwords have no place in the page's storage: `stored` is the draft without them, or nothing. */
export function keepDraft(place: string, draft: unknown, stored: unknown = draft): void {
  drafts.set(place, draft);
  try {
    if (stored) localStorage.setItem(PREFIX + place, JSON.stringify(stored));
  } catch (error) {
    console.error(`[页面存储] 无法保留草稿 ${place}:`, error);
  }
}

export function readKeptDraft(place: string): unknown {
  if (drafts.has(place)) return drafts.get(place);
  try {
    return JSON.parse(localStorage.getItem(PREFIX + place) ?? "null");
  } catch {
    // Without storage nothing was kept.
    return null;
  }
}

export function forgetKeptDraft(place: string): void {
  drafts.delete(place);
  globalThis.localStorage?.removeItem(PREFIX + place);
}
