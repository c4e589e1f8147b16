import type { BrowserLayout } from "@velmora/shared/types/managed-browser.ts";
import { useEffect, useRef } from "react";
import { isBlockingOverlayOpen, watchBlockingOverlays } from "./blocking-overlays.ts";
import { nextBrowserLayoutRevision } from "./cells.ts";

const TOO_SMALL = 4;
const NOTICE_GAP = 16;
const NOWHERE = { x: 0, y: 0, width: 0, height: 0 };

/** An empty element. The core gets its position and shows the tab's picture there. */
export function BrowserViewSlot({ sessionId, tabId }: { sessionId: string; tabId: string }) {
  const slot = useRef<HTMLDivElement>(null);
  useEffect(() => reportLayout(slot.current!, sessionId, tabId), [sessionId, tabId]);
  return <div ref={slot} data-browser-slot className="min-h-0 flex-1 bg-raised" />;
}

function reportLayout(slot: HTMLElement, sessionId: string, tabId: string): () => void {
  const { style } = document.documentElement;
  let frame = 0;

  function send(layout: Pick<BrowserLayout, "visible" | "preserveSessionOnHide" | "bounds">): void {
    // The core only refuses this if the session has just been deleted.
    pageBridge
      .setAgentBrowserLayout({ sessionId, tabId, revision: nextBrowserLayoutRevision(), ...layout })
      .catch(() => {});
  }

  function report(): void {
    const { x, y, width, height } = slot.getBoundingClientRect();
    const isCovered = isBlockingOverlayOpen();
    const { round } = Math;
    style.setProperty("--browser-toast-right", `${innerWidth - x + NOTICE_GAP}px`);
    style.setProperty("--browser-toast-width", `${Math.max(0, x - 2 * NOTICE_GAP)}px`);
    send({
      visible: !isCovered && width > TOO_SMALL && height > TOO_SMALL,
      preserveSessionOnHide: isCovered,
      bounds: { x: round(x), y: round(y), width: round(width), height: round(height) },
    });
  }

  function check(): void {
    // A frame that is already requested isn't requested again. Otherwise the report would be delayed as long as
    // something moves.
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      report();
    });
  }

  // The element can move without changing its size, for instance when the sidebar collapses. In that case, the size of
  // a parent element changes.
  const sizes = new ResizeObserver(check);
  for (let element: Element | null = slot; element; element = element.parentElement) sizes.observe(element);
  const stopWatching = watchBlockingOverlays(check);
  const listening = new AbortController();
  addEventListener("resize", check, { signal: listening.signal });
  // The core hides the picture while the window is hidden, so the position is reported again when the window gets the
  // focus.
  addEventListener("focus", check, { signal: listening.signal });
  check();

  return () => {
    style.removeProperty("--browser-toast-right");
    style.removeProperty("--browser-toast-width");
    sizes.disconnect();
    stopWatching();
    listening.abort();
    cancelAnimationFrame(frame);
    send({ visible: false, preserveSessionOnHide: false, bounds: NOWHERE });
  };
}
