import type { Atom } from "jotai";
import type { Store } from "jotai/vanilla";

/** Settles as soon as the cell's value is one that is waited for. */
export function until<Value>(store: Store, cell: Atom<Value>, isAwaited: (value: Value) => boolean): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const check = () => isAwaited(store.get(cell)) && resolve();
  const unsubscribe = store.sub(cell, check);
  check();
  return promise.finally(unsubscribe);
}
