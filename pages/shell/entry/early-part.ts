// Parts of the window that are loaded as soon as it opens. `lazy` isn't suitable for them: after a fallback, React
// waits 300 ms before it shows the next content, and these delays would add up at the start.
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

/** Returns undefined while the part is loading. Throws an error during rendering if loading failed. */
export function useEarlyPart<Module>(part: EarlyPart<Module>): Module | undefined {
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  useEffect(() => void part.loading.then(drawAgain), [part]);
  if (part.failure) throw part.failure;
  return part.module;
}
