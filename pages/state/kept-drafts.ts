// Typed text that could not be saved before its page closed. It waits in the page's storage until the place where it was typed is
// opened again.
const PREFIX = "velmora-draft:";

export function keepDraft(place: string, draft: unknown): void {
  try {
    localStorage.setItem(PREFIX + place, JSON.stringify(draft));
  } catch (error) {
    console.error(`[页面存储] 无法保留草稿 ${place}:`, error);
  }
}

export function readKeptDraft(place: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(PREFIX + place) ?? "null");
  } catch {
    // Without storage nothing was kept.
    return null;
  }
}

export function forgetKeptDraft(place: string): void {
  globalThis.localStorage?.removeItem(PREFIX + place);
}
