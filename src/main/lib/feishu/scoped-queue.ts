// Joins messages that come shortly after each other, separately for each scope. While a scope is blocked, its messages
// wait.

interface Entry<Message> {
  messages: Message[];
  timer?: NodeJS.Timeout;
}

export class ScopedQueue<Message> {
  readonly #delayMs: number;
  readonly #onFlush: (scope: string, messages: Message[]) => unknown;
  readonly #entries = new Map<string, Entry<Message>>();
  readonly #blocked = new Set<string>();

  /** `onFlush` is called `delayMs` after the last message. */
  constructor(delayMs: number, onFlush: (scope: string, messages: Message[]) => unknown) {
    this.#delayMs = delayMs;
    this.#onFlush = onFlush;
  }

  /** Returns how many messages wait now. */
  push(scope: string, message: Message): number {
    const entry = this.#entries.get(scope) ?? { messages: [] };
    this.#entries.set(scope, entry);
    entry.messages.push(message);
    this.#arm(scope);
    return entry.messages.length;
  }

  /** Returns the dropped messages. A blocked scope stays blocked. */
  cancel(scope: string): Message[] {
    const { messages = [], timer } = this.#entries.get(scope) ?? {};
    clearTimeout(timer);
    this.#entries.delete(scope);
    return messages;
  }

  cancelAll(): void {
    for (const scope of [...this.#entries.keys()]) this.cancel(scope);
    this.#blocked.clear();
  }

  block(scope: string): void {
    this.#blocked.add(scope);
    this.#arm(scope);
  }

  unblock(scope: string): void {
    if (this.#blocked.delete(scope)) this.#arm(scope);
  }

  #arm(scope: string): void {
    const entry = this.#entries.get(scope);
    if (!entry) return;
    clearTimeout(entry.timer);
    if (!this.#blocked.has(scope)) entry.timer = setTimeout(() => void this.#flush(scope), this.#delayMs);
  }

  async #flush(scope: string): Promise<void> {
    try {
      await this.#onFlush(scope, this.cancel(scope));
    } catch (error) {
      console.error("[飞书 ScopedQueue] flush 处理失败", scope, error);
    }
  }
}
