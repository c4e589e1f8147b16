// For work on many records or files, which would otherwise keep the core from answering pages until it is done.
import { setImmediate } from "node:timers/promises";
import { oneAtATime } from "@velmora/shared/utils/one-at-a-time.ts";

const PIECE_MS = 20;

/** Gives one item after the other. Each time that this has taken a while, other work comes first. */
export async function* withPauses<Item>(items: Iterable<Item>): AsyncGenerator<Item, void> {
  let begun = performance.now();
  for (const item of items) {
    yield item;
    if (performance.now() - begun < PIECE_MS) continue;
    await setImmediate();
    begun = performance.now();
  }
}

const inOrder = oneAtATime();

/**
 * Lets other work go on first. Of all that wait here, one goes on at a time: after a mere `setImmediate`, thirty runs that
 * begin together would all take their next step at once.
 */
export function letOthersFirst(): Promise<void> {
  return inOrder(() => setImmediate());
}
