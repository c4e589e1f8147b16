import { useCallback, useState } from "react";

const STEP = 60;
const NEAR = { rootMargin: "800px", scrollMargin: "800px" };

/**
 * Limits the number of rendered rows in a long list. It grows while the element with `endRef` at the end of the list is
 * near the visible area, and is reset when `key` changes.
 */
export function useGrowingLimit(key: string) {
  const [grown, setGrown] = useState({ key, limit: STEP });
  const limit = grown.key === key ? grown.limit : STEP;
  // The element is observed again after each step, because the observer only reports once if it stays visible.
  const endRef = useCallback(
    (mark: HTMLDivElement) => {
      const grow = () => setGrown({ key, limit: limit + STEP });
      const observer = new IntersectionObserver((entries) => entries.at(-1)?.isIntersecting && grow(), NEAR);
      observer.observe(mark);
      return () => observer.disconnect();
    },
    [key, limit],
  );
  return { limit, endRef };
}
