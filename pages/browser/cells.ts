// What the page knows of each session's managed browser. The core pushes whole states. A browser that has begun shows
// itself, and one that the person has minimised stays so until they open it.
import type { BrowserClosedNotice, BrowserState } from "@velmora/shared/types/managed-browser.ts";
import { atom, type Getter } from "jotai";
import { isTextList, storedAtom } from "../state/cells.ts";
import { removeMapKey, setMapKey } from "../state/collections.ts";
import { previewPanelOpenAtom } from "../state/files.ts";
import { sessionMapAtom } from "../state/session-cells.ts";

export const browserStateAtom = sessionMapAtom<BrowserState>();
/** A link that waits until the risk notice is confirmed. */
export const pendingBrowserLinkAtom = sessionMapAtom<string>();

const storedMinimizedIdsAtom = storedAtom("velmora-minimized-browsers", [], isTextList, "window");

export function isBrowserOpen(get: Getter, sessionId: string): boolean {
  return get(browserStateAtom).has(sessionId) && !get(storedMinimizedIdsAtom).includes(sessionId);
}

export const minimizeBrowserAtom = atom(null, (_get, set, sessionId: string, isMinimized: boolean) => {
  set(storedMinimizedIdsAtom, (ids) => [...ids.filter((id) => id !== sessionId), ...(isMinimized ? [sessionId] : [])]);
});

/** Closes the file preview as well, which would stand in the browser's place. */
export const showBrowserAtom = atom(null, (_get, set, sessionId: string) => {
  set(minimizeBrowserAtom, sessionId, false);
  set(previewPanelOpenAtom, (open) => (open.get(sessionId) ? setMapKey(open, sessionId, false) : open));
});

export const applyBrowserChangeAtom = atom(null, (_get, set, change: BrowserState | BrowserClosedNotice) => {
  const { sessionId } = change;
  const isClosed = "closed" in change;
  set(browserStateAtom, (states) =>
    isClosed ? removeMapKey(states, sessionId) : setMapKey(states, sessionId, change),
  );
  if (!isClosed) return;
  set(minimizeBrowserAtom, sessionId, false);
  set(pendingBrowserLinkAtom, (links) => removeMapKey(links, sessionId));
});

/** Begins with the time, so that a reloaded page sends higher numbers than the core has seen before. */
let layoutRevision = Date.now() * 1000;

export function nextBrowserLayoutRevision(): number {
  return ++layoutRevision;
}
