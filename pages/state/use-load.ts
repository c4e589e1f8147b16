// Loads data from the core for a component. Only the latest response is used. If `load` is another function, for
// example for another workspace, the previous data is removed.
import { atom, useAtomValue } from "jotai";
import { useCallback, useEffect, useEffectEvent, useRef, useState } from "react";
import { capabilitiesVersionAtom } from "./files.ts";

/** Makes all pages that list skills or servers load them again. */
export const capabilitiesChangedAtom = atom(null, (_get, set) => set(capabilitiesVersionAtom, (count) => count + 1));

type Load<Data> = () => Promise<Data>;

interface LoadState<Data> {
  /** The result of the last successful load. */
  data?: Data;
  /** The error of the last load, if it failed. */
  failure?: unknown;
  loading: boolean;
}

export interface Loaded<Data> extends LoadState<Data> {
  /** Resolves after the latest load has finished. Never rejects. */
  reload(): Promise<void>;
  /** Changes the data before the next load confirms it. */
  update(change: (data: Data) => Data): void;
}

interface LoadOptions {
  /** The data is loaded again when this changes. */
  version?: unknown;
  onFailure?: (error: unknown) => void;
}

export function useLoad<Data>(load: Load<Data>, { version, onFailure }: LoadOptions = {}): Loaded<Data> {
  const [state, setState] = useState<LoadState<Data> & { load: Load<Data> }>({ load, loading: true });
  const active = useRef<{ load: Load<Data>; newest?: Promise<void> }>(null);

  const reload = useCallback(async () => {
    const loads = active.current;
    if (loads?.load !== load) return;
    const merge = (change: LoadState<Data>) => setState((old) => ({ ...(old.load === load && old), ...change, load }));
    const end = (change: Partial<LoadState<Data>>) => {
      if (loads.newest !== running) return loads.newest;
      if (active.current === loads) merge({ ...change, loading: false });
    };
    merge({ loading: true });
    const running: Promise<void> = load().then(
      (data) => end({ data, failure: undefined }),
      (failure) => end({ failure }),
    );
    loads.newest = running;
    await running;
  }, [load]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs again for each version
  useEffect(() => {
    if (active.current?.load !== load) active.current = { load };
    void reload();
  }, [load, reload, version]);

  const update = useCallback(
    (change: (data: Data) => Data) =>
      setState((old) => (old.load === load && old.data !== undefined ? { ...old, data: change(old.data) } : old)),
    [load],
  );

  const { data, failure, loading } = state.load === load ? state : ({ loading: true } as LoadState<Data>);
  const report = useEffectEvent((error: unknown) => onFailure?.(error));
  useEffect(() => {
    if (failure) report(failure);
  }, [failure]);
  return { data, failure, loading, reload, update };
}

/** Loads the data again after every change of skills, servers or specialists. */
export function useLiveLoad<Data>(load: Load<Data>, onFailure?: LoadOptions["onFailure"]): Loaded<Data> {
  return useLoad(load, { version: useAtomValue(capabilitiesVersionAtom), onFailure });
}
