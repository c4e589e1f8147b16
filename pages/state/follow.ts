// How a cell of this page follows what the core stores. The core tells of each change, whoever has made it, and before it
// answers the request that has led to it. So such a cell has one writer, and nobody reads it again on a guess.
import type { Getter, Setter, WritableAtom } from "jotai";
import type { Store } from "jotai/vanilla";
import { batch } from "./batch.ts";

interface Cells {
  get: Getter;
  set: Setter;
}

export interface Followed<All, Change extends unknown[]> {
  read: () => Promise<All>;
  /** `readAgain` is for what the core can't tell by itself. */
  listen: (take: (...change: Change) => void, readAgain: () => void) => () => void;
  show: (cells: Cells, all: All) => void;
  take: (cells: Cells, ...change: Change) => void;
  /** Called after each reading, with what it has failed of. */
  onRead?: (failure?: unknown) => void;
}

/** For what is small, so that the core always tells the whole. */
export function followAll<All>(
  store: Store,
  cell: WritableAtom<unknown, [All], unknown>,
  read: () => Promise<All>,
  listen: (take: (all: All) => void) => () => void,
  onRead?: () => void,
): () => void {
  const show = ({ set }: Cells, all: All) => void set(cell, all);
  return follow(store, { read, listen, show, take: show, onRead });
}

/** Returns what ends it. A reading that has failed is tried again when the person comes back to the window. */
export function follow<All, Change extends unknown[]>(store: Store, source: Followed<All, Change>): () => void {
  /** For each reading that is under way, what was told meanwhile: the answer may be older. */
  const readings = new Set<Change[]>();
  const following = new AbortController();
  const read = async () => {
    const meanwhile: Change[] = [];
    readings.add(meanwhile);
    try {
      const all = await source.read();
      batch(store, (get, set) => {
        source.show({ get, set }, all);
        for (const change of meanwhile) source.take({ get, set }, ...change);
      });
      source.onRead?.();
    } catch (error) {
      console.error("[同步] 读取失败，回到窗口时再试:", error);
      window.addEventListener("focus", read, { once: true, signal: following.signal });
      source.onRead?.(error);
    }
    readings.delete(meanwhile);
  };
  const take = (...change: Change) => {
    for (const meanwhile of readings) meanwhile.push(change);
    batch(store, (get, set) => source.take({ get, set }, ...change));
  };
  const stop = source.listen(take, read);
  void read();
  return () => {
    stop();
    following.abort();
  };
}
