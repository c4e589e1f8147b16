// A long conversation costs nothing while it is out of sight: once a row has been laid out, the browser skips it there, and
// remembers its height. So the list neither slows down a reply that streams in below, nor changes its length.
import { type RefObject, useEffect } from "react";

export function useRestingRows(column: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const rows = column.current;
    if (!rows) return;
    let frame = 0;
    let laidOut: Element[] = [];
    const rest = () => {
      for (const row of laidOut) if (row instanceof HTMLElement) row.style.contentVisibility = "auto";
      laidOut = [];
    };
    const wait = (added: Iterable<Node>) => {
      for (const row of added) if (row instanceof Element) laidOut.push(row);
      cancelAnimationFrame(frame);
      // The browser takes note of a height at the end of the frame in which it was laid out.
      frame = requestAnimationFrame(() => {
        frame = requestAnimationFrame(rest);
      });
    };
    const observer = new MutationObserver((records) => wait(records.flatMap(({ addedNodes }) => [...addedNodes])));
    observer.observe(rows, { childList: true });
    wait(rows.children);
    return () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
    };
  }, [column]);
}
