// Keeps a cell up to date with data that the core stores. The core sends an event for each change, before it responds
// to the request that caused it. Therefore only this code writes the cell, and it doesn't have to be reloaded.
import type { Getter, Setter, WritableAtom } from "jotai";
import type { Store } from "jotai/vanilla";
import { batch } from "./batch.ts";

interface Cells {
  get: Getter;
  set: Setter;
}

export interface Followed<All, Change extends unknown[]> {
  read: () => Promise<All>;
  /** `readAgain` is for changes for which the core sends no event. */
  listen: (take: (...change: Change) => void, readAgain: () => void) => () => void;
  show: (cells: Cells, all: All) => void;
  take: (cells: Cells, ...change: Change) => void;
  /** Called after each load, with the error if it failed. */
  onRead?: (failure?: unknown) => void;
}

/** For small data, which the core always sends completely. */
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

/** Returns a function that stops following. If loading failed, it is tried again when the window gets the focus. */
export function follow<All, Change extends unknown[]>(store: Store, source: Followed<All, Change>): () => void {
  /** The events that arrived during each running request, because its response may be older than they are. */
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
