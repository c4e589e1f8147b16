// Notices when the computer has slept. Every process can watch for itself: timers stop during that time, and the clock
// doesn't.

const TICK_MS = 5000;
const SLEEP_GAP_MS = 30_000;

/** The returned function ends the watch. */
export function watchWaking(onWake: () => void): () => void {
  let lastTick = Date.now();
  const timer = setInterval(() => {
    const gap = Date.now() - lastTick - TICK_MS;
    lastTick = Date.now();
    if (gap > SLEEP_GAP_MS) onWake();
  }, TICK_MS).unref();
  return () => clearInterval(timer);
}
