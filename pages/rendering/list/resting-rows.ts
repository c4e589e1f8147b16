// A long conversation costs nothing while it is out of sight: once a row has been laid out, the browser skips it there,
// and remembers its height. So the list neither slows down a reply that streams in below, nor changes its length.
import { type RefObject, useEffect } from "react";

/** A row that has no content yet. It rests after it got one. */
export const EMPTY_ROW = "[data-empty-row]";

export function useRestingRows(column: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const rows = column.current;
    if (!rows) return;
    const observer = new MutationObserver((records) => restSoon(records.flatMap(({ addedNodes }) => [...addedNodes])));
    observer.observe(rows, { childList: true });
    restSoon([...rows.children]);
    return () => observer.disconnect();
  }, [column]);
}

/** Boxes with an empty row don't rest yet: they have no height to remember. */
export function restSoon(nodes: (Node | null)[]): void {
  const isReady = (node: Node | null): node is HTMLElement =>
    node instanceof HTMLElement && !node.matches(EMPTY_ROW) && !node.querySelector(EMPTY_ROW);
  const boxes = nodes.filter(isReady);
  // The browser takes note of a height at the end of the frame in which it was laid out.
  requestAnimationFrame(() => {
    requestAnimationFrame(() => {
      for (const box of boxes) box.style.contentVisibility = "auto";
    });
  });
}
