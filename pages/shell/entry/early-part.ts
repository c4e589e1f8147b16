// Parts of the window that load from its first moment on. `lazy` serves those that wait until somebody wants them:
// React holds back for 300 ms what follows its fallback, and at the start of the program one such pause would follow
// the other.
import { useEffect, useReducer } from "react";

export interface EarlyPart<Module> {
  module?: Module;
  failure?: unknown;
  loading: Promise<void>;
}

export function loadEarly<Module>(module: Promise<Module>): EarlyPart<Module> {
  const part: EarlyPart<Module> = { loading: module.then(keep, fail) };
  function keep(loaded: Module): void {
    part.module = loaded;
  }
  function fail(error: unknown): void {
    part.failure = error;
  }
  return part;
}

/** Undefined while it loads. Fails while drawing when it could not be loaded. */
export function useEarlyPart<Module>(part: EarlyPart<Module>): Module | undefined {
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  useEffect(() => void part.loading.then(drawAgain), [part]);
  if (part.failure) throw part.failure;
  return part.module;
}
