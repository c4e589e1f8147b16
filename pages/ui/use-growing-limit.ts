import { useCallback, useState } from "react";

const STEP = 60;
const NEAR = { rootMargin: "800px", scrollMargin: "800px" };

/**
 * How many rows of a long list are drawn. More come while the mark at its end is near: put `endRef` on that. The number
 * starts again when `key` changes.
 */
export function useGrowingLimit(key: string) {
  const [grown, setGrown] = useState({ key, limit: STEP });
  const limit = grown.key === key ? grown.limit : STEP;
  // Watched anew after each step, since a mark that stays in sight reports only once.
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
