// Limits how many chats of one bot have a run at the same time. Who waits is served in the order of arrival.

export class RunCoordinator {
  readonly #waiters: (() => void)[] = [];
  #free: number;

  constructor(maxConcurrent: number) {
    this.#free = maxConcurrent;
  }

  /** Resolves with what gives the slot back; calling that twice does no harm. */
  async acquire(): Promise<() => void> {
    if (this.#free > 0) this.#free--;
    else await new Promise<void>((resolve) => this.#waiters.push(resolve));
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      // Handed over directly, so that no newcomer can slip in between.
      const next = this.#waiters.shift();
      if (next) next();
      else this.#free++;
    };
  }

  /** For a bot that is stopped: nobody waits any longer. */
  abortAll(): void {
    for (const wake of this.#waiters.splice(0)) wake();
  }
}
