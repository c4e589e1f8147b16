import type { Atom } from "jotai";
import type { Store } from "jotai/vanilla";

/** Resolves when `isAwaited` returns true for the cell's value. */
export function until<Value>(store: Store, cell: Atom<Value>, isAwaited: (value: Value) => boolean): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const check = () => isAwaited(store.get(cell)) && resolve();
  const unsubscribe = store.sub(cell, check);
  check();
  return promise.finally(unsubscribe);
}
