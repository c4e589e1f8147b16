// Rows outside of the visible area are skipped by the browser once it knows their heights. So a long conversation
// doesn't slow down a new reply, and the length of the list doesn't change.
import { type RefObject, useEffect } from "react";

/** A row that isn't rendered yet. It can't be skipped before it has its content. */
export const EMPTY_ROW = "[data-empty-row]";

export function useSkippedRows(column: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const rows = column.current;
    if (!rows) return;
    const observer = new MutationObserver((records) => skipSoon(records.flatMap(({ addedNodes }) => [...addedNodes])));
    observer.observe(rows, { childList: true });
    skipSoon([...rows.children]);
    return () => observer.disconnect();
  }, [column]);
}

/** Leaves out rows that are still empty or contain an empty part, because their final height isn't known. */
export function skipSoon(nodes: (Node | null)[]): void {
  const isReady = (node: Node | null): node is HTMLElement =>
    node instanceof HTMLElement && !node.matches(EMPTY_ROW) && !node.querySelector(EMPTY_ROW);
  const boxes = nodes.filter(isReady);
  // The browser remembers a height at the end of the frame in which the layout was done.
  requestAnimationFrame(() => {
    requestAnimationFrame(() => {
      for (const box of boxes) box.style.contentVisibility = "auto";
    });
  });
}
