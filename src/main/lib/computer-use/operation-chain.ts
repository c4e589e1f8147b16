// Runs the desktop operations of all sessions one after another, in the order in which they came.
import { oneAtATime } from "@velmora/shared/utils/one-at-a-time.ts";

export class OperationChain {
  readonly #inOrder = oneAtATime();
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
    return this.#inOrder(() => {
      signal.throwIfAborted();
      return operation(signal);
    }).finally(() => this.#handles.delete(handle));
  }

  stop(sessionId: string): void {
    for (const [handle, owner] of this.#handles) if (owner === sessionId) handle.abort();
  }
}
