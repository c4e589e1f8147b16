// The state of each session's managed browser, as sent by the core. A new browser is shown automatically. If the person
// minimises it, it stays hidden until they open it again.
import type { BrowserClosedNotice, BrowserState } from "@velmora/shared/types/managed-browser.ts";
import { atom, type Getter } from "jotai";
import { isTextList, storedAtom } from "../state/cells.ts";
import { removeMapKey, setMapKey } from "../state/collections.ts";
import { previewPanelOpenAtom } from "../state/files.ts";
import { sessionMapAtom } from "../state/session-cells.ts";

export const browserStateAtom = sessionMapAtom<BrowserState>();
/** Links that are opened after the person has confirmed the risk notice. */
export const pendingBrowserLinkAtom = sessionMapAtom<string>();

const storedMinimizedIdsAtom = storedAtom("velmora-minimized-browsers", [], isTextList, "window");

export function isBrowserOpen(get: Getter, sessionId: string): boolean {
  return get(browserStateAtom).has(sessionId) && !get(storedMinimizedIdsAtom).includes(sessionId);
}

export const minimizeBrowserAtom = atom(null, (_get, set, sessionId: string, isMinimized: boolean) => {
  set(storedMinimizedIdsAtom, (ids) => [...ids.filter((id) => id !== sessionId), ...(isMinimized ? [sessionId] : [])]);
});

/** Also closes the file preview, which uses the same area. */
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

/** Starts with the current time, so that the numbers are higher than those sent before the page was reloaded. */
let layoutRevision = Date.now() * 1000;

export function nextBrowserLayoutRevision(): number {
  return ++layoutRevision;
}
