// Renders only the visible rows of a long list in which all rows have the same height.
import { type RefObject, useLayoutEffect, useState } from "react";

const SPARE_ROWS = 10;

interface RowsInSight {
  /** The index of the row at the top of the scroll area. Negative if the list starts further down. */
  top: number;
  /** The rows to render. */
  indexes: number[];
}

/** The list must have the height of all its rows, and be inside an element with `data-scroll-area`. */
export function useRowsInSight(list: RefObject<HTMLElement | null>, count: number, rowHeight: number): RowsInSight {
  const [top, setTop] = useState(0);
  const [fitting, setFitting] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list may move when the number of rows changes
  useLayoutEffect(() => {
    const element = list.current;
    const area = element?.closest("[data-scroll-area]");
    if (!element || !area) return;
    const look = () => {
      setTop(Math.ceil((area.getBoundingClientRect().top - element.getBoundingClientRect().top) / rowHeight) - 1);
      setFitting(Math.ceil(area.clientHeight / rowHeight));
    };
    look();
    const sizes = new ResizeObserver(look);
    // Elements above the list can move it without scrolling.
    for (const watched of [area, ...area.children]) sizes.observe(watched);
    area.addEventListener("scroll", look, { passive: true });
    return () => {
      sizes.disconnect();
      area.removeEventListener("scroll", look);
    };
  }, [list, rowHeight, count]);
  const first = Math.max(0, top - SPARE_ROWS);
  const end = Math.min(count, top + fitting + SPARE_ROWS);
  return { top, indexes: Array.from({ length: end - first }, (_, index) => first + index) };
}
