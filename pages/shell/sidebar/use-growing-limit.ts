import { useCallback, useEffect, useRef, useState } from "react";

const STEP = 60;

/**
 * How many rows of a long list are drawn. More come while the mark at its end is near: put `endRef` on that. The number
 * starts again when `key` changes.
 */
export function useGrowingLimit(key: string) {
  const [grown, setGrown] = useState({ key, limit: STEP });
  const limit = grown.key === key ? grown.limit : STEP;
  const endRef = useRef<HTMLDivElement>(null);
  const grow = useCallback(() => setGrown({ key, limit: limit + STEP }), [key, limit]);
  // Watched anew after each step, since a mark that stays in sight reports only once.
  useEffect(() => {
    if (!endRef.current) return;
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && grow(), { rootMargin: "800px" });
    observer.observe(endRef.current);
    return () => observer.disconnect();
  }, [grow]);
  return { limit, endRef };
}
