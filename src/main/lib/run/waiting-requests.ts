// Requests that wait for an answer from another process. Each ends with its answer, at its time limit, or when its
// caller gives it up.

export interface WaitOptions {
  timeoutMs: number;
  signal?: AbortSignal;
  timeoutError: () => Error;
  abortError: () => Error;
  /** Called when a request is given up before its answer came. */
  onGivenUp?: (requestId: string) => void;
}

interface WaitingRequest {
  resolve: (payload: unknown) => void;
  reject: (error: unknown) => void;
}

export class WaitingRequests {
  readonly #waiting = new Map<string, WaitingRequest>();

  get size(): number {
    return this.#waiting.size;
  }

  /** `send` is not called when the signal has fired already. */
  add(requestId: string, send: () => void, options: WaitOptions): Promise<unknown> {
    const { timeoutMs, signal, onGivenUp } = options;
    return new Promise((resolve, reject) => {
      const giveUp = (error: Error) => {
        if (!this.#waiting.has(requestId)) return;
        settle(() => reject(error));
        onGivenUp?.(requestId);
      };
      const onAbort = () => giveUp(options.abortError());
      // Infinity means that there is no time limit.
      const timer = Number.isFinite(timeoutMs)
        ? setTimeout(() => giveUp(options.timeoutError()), timeoutMs)
        : undefined;
      const settle = (finish: () => void) => {
        this.#waiting.delete(requestId);
        clearTimeout(timer);
        signal?.removeEventListener("abort", onAbort);
        finish();
      };
      this.#waiting.set(requestId, {
        resolve: (payload) => settle(() => resolve(payload)),
        reject: (error) => settle(() => reject(error)),
      });
      if (signal?.aborted) return onAbort();
      signal?.addEventListener("abort", onAbort, { once: true });
      try {
        send();
      } catch (error) {
        settle(() => reject(error));
      }
    });
  }

  /** Undefined if the request has been given up. */
  get(requestId: string | undefined): WaitingRequest | undefined {
    return requestId === undefined ? undefined : this.#waiting.get(requestId);
  }

  rejectAll(error: unknown): void {
    for (const request of [...this.#waiting.values()]) request.reject(error);
  }
}
