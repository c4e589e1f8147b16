// What the page knows of each work's managed browser. The core pushes whole states; every one of them opens the panel.
import type { BrowserClosedNotice, BrowserState } from "@velmora/shared/types/managed-browser.ts";
import { atom } from "jotai";
import { removeMapKey, setMapKey } from "../state/collections.ts";
import { sessionMapAtom } from "../state/session-cells.ts";

export const browserPanelOpenAtom = sessionMapAtom<boolean>();
export const browserStateAtom = sessionMapAtom<BrowserState>();
/** A link that waits until the risk notice is confirmed. */
export const pendingBrowserLinkAtom = sessionMapAtom<string>();

export const applyBrowserChangeAtom = atom(null, (_get, set, change: BrowserState | BrowserClosedNotice) => {
  const { sessionId } = change;
  const isClosed = "closed" in change;
  set(browserPanelOpenAtom, (open) => setMapKey(open, sessionId, !isClosed));
  set(browserStateAtom, (states) =>
    isClosed ? removeMapKey(states, sessionId) : setMapKey(states, sessionId, change),
  );
  if (isClosed) set(pendingBrowserLinkAtom, (links) => removeMapKey(links, sessionId));
});

/** From the clock, so that a reloaded page goes on above what the core has seen. */
let layoutRevision = Date.now() * 1000;

export function nextBrowserLayoutRevision(): number {
  return ++layoutRevision;
}
