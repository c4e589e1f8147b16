// For jobs that must not overlap, such as changes of one file.

export type InOrder = <Result>(job: () => Result | Promise<Result>) => Promise<Result>;

/**
 * The returned function runs its jobs one after another, in the order in which they came. Each caller gets what became of
 * its own job, and the next one runs also after a failure.
 */
export function oneAtATime(): InOrder {
  const inOrder = oneAtATimeByKey<undefined>();
  return (job) => inOrder(undefined, job);
}

/** The same for each key. Jobs with different keys don't wait for each other. */
export function oneAtATimeByKey<Key = string>() {
  /** Resolves when the last job of the key is over. */
  const ends = new Map<Key, Promise<void>>();
  return async <Result>(key: Key, job: () => Result | Promise<Result>): Promise<Result> => {
    const earlier = ends.get(key);
    const { promise: end, resolve } = Promise.withResolvers<void>();
    ends.set(key, end);
    await earlier;
    try {
      return await job();
    } finally {
      if (ends.get(key) === end) ends.delete(key);
      // A moment later, so that the caller hears of the end before the next job begins.
      void Promise.resolve().then(resolve);
    }
  };
}
