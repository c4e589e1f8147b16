import { type ReactNode, useEffect, useState } from "react";

/** Enough to fill the window from there, and a little above it. */
const FIRST = { before: 3, behind: 6 };
/** Even a busy page gets on with it. */
const LONGEST_WAIT_MS = 50;

/**
 * Draws a long list piece by piece, so that nobody waits for it: first what the reader sees, then its surroundings whenever there
 * is time. After that, new pieces are there at once. `findStart` names the piece with which the reader begins, if that is not the
 * end. The second result draws another piece at once, for someone who goes there.
 */
export function useGradually(
  pieces: ReactNode[],
  findStart: () => number | undefined,
): [drawn: ReactNode[], draw: (index: number) => void] {
  const count = pieces.length;
  const drawAround = (start: number) => ({
    from: Math.max(0, start - FIRST.before),
    to: endAt(start + FIRST.behind, count),
  });
  const [{ from, to }, setDrawn] = useState(() => drawAround(findStart() ?? count));
  useEffect(() => {
    if (from === 0 && to === Number.POSITIVE_INFINITY) return;
    const drawMore = () => setDrawn({ from: Math.max(0, from - 1), to: endAt(to + 1, count) });
    const request = requestIdleCallback(drawMore, { timeout: LONGEST_WAIT_MS });
    return () => cancelIdleCallback(request);
  }, [from, to, count]);
  const draw = (index: number) => {
    if (index < from || index >= to) setDrawn(drawAround(index));
  };
  return [pieces.slice(from, to), draw];
}

const endAt = (to: number, count: number) => (to < count ? to : Number.POSITIVE_INFINITY);
