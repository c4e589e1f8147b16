// Lets the preparation of a run end as soon as the user stops it, whatever it is waiting for.

/** The run was stopped before it could ask a model. */
export class RunStoppedError extends Error {
  constructor() {
    super("Agent 执行已停止");
  }
}

/** The result of `work`, or a `RunStoppedError` as soon as `stop` fires. Work that is given up goes on unobserved. */
export async function unlessStopped<T>(stop: AbortSignal, work: Promise<T> | T): Promise<T> {
  const stopped = Promise.withResolvers<never>();
  const onStop = () => stopped.reject(new RunStoppedError());
  if (stop.aborted) onStop();
  stop.addEventListener("abort", onStop, { once: true });
  try {
    const result = await Promise.race([stopped.promise, work]);
    if (stop.aborted) throw new RunStoppedError();
    return result;
  } finally {
    stop.removeEventListener("abort", onStop);
  }
}

/** The result of `work`, or `instead` as soon as `pause` fires: a run that is paused at its start needs nothing. */
export function untilPaused<T>(pause: AbortSignal, work: Promise<T>, instead: T): Promise<T> {
  return unlessStopped(pause, work).catch((error) => {
    if (pause.aborted) return instead;
    throw error;
  });
}
