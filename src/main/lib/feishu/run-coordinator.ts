// Limits how many chats of a bot can have a run at the same time. The others wait in the order in which they came.

export class RunCoordinator {
  readonly #waiters: (() => void)[] = [];
  #free: number;

  constructor(maxConcurrent: number) {
    this.#free = maxConcurrent;
  }

  /** Resolves with the function that releases the slot. It may be called twice. */
  async acquire(): Promise<() => void> {
    if (this.#free > 0) this.#free--;
    else await new Promise<void>((resolve) => this.#waiters.push(resolve));
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      // Passed on directly, so that no other chat can take the slot in between.
      const next = this.#waiters.shift();
      if (next) next();
      else this.#free++;
    };
  }

  /** Called when the bot is stopped: nobody waits any longer. */
  abortAll(): void {
    for (const wake of this.#waiters.splice(0)) wake();
  }
}
