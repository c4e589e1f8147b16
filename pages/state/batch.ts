import { atom, type Getter, type Setter } from "jotai";
import type { Store } from "jotai/vanilla";

const batchAtom = atom(null, (get, set, change: (get: Getter, set: Setter) => void) => change(get, set));

/** Makes several changes together, so that components are only rendered once. */
export function batch(store: Store, change: (get: Getter, set: Setter) => void): void {
  store.set(batchAtom, change);
}
