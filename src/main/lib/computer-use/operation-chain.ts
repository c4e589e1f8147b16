// Runs the desktop operations of all sessions one after another, in the order in which they came.

export class OperationChain {
  /** Never rejects, so that a failed operation doesn't block the next one. */
  #tail: Promise<unknown> = Promise.resolve();
  /** The waiting and the running operations, with their sessions. */
  readonly #handles = new Map<AbortController, string>();

  async run<Result>(
    sessionId: string,
    callerSignal: AbortSignal | undefined,
    operation: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    callerSignal?.throwIfAborted();
    const handle = new AbortController();
    const signal = callerSignal ? AbortSignal.any([callerSignal, handle.signal]) : handle.signal;
    this.#handles.set(handle, sessionId);
    const result = this.#tail
      .then(() => {
        signal.throwIfAborted();
        return operation(signal);
      })
      .finally(() => this.#handles.delete(handle));
    this.#tail = Promise.allSettled([result]).then(() => {});
    return result;
  }

  stop(sessionId: string): void {
    for (const [handle, owner] of this.#handles) if (owner === sessionId) handle.abort();
  }
}
