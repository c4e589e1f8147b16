// The stream of messages that a query gives its reader. Messages are never lost: those that came before the end, or
// before a failure, are read first.

export interface MessageSink<Value> {
  /** Nothing more is taken once the sink has ended or failed. */
  push(value: Value): void;
  end(): void;
  fail(error: unknown): void;
}

export interface QueryStreamOptions<Value> {
  /** Called when the first message is asked for. It must not throw; failures go into the sink. */
  start(sink: MessageSink<Value>): void;
  /** Called once, when the stream has ended or its reader has left. The reader sees the end only after it. */
  cleanUp(): Promise<void>;
}

/**
 * Not an async generator, because that can't be left while it waits: its `return` would only take effect after the next
 * message, which may never come.
 */
export function createQueryStream<Value>(options: QueryStreamOptions<Value>): AsyncIterableIterator<Value> {
  const buffer: Value[] = [];
  const readers: (() => void)[] = [];
  let closed = false;
  let failure: { error: unknown } | undefined;
  let started = false;
  let cleaning: Promise<void> | undefined;

  const wakeReaders = () => {
    for (const wake of readers.splice(0)) wake();
  };
  const close = () => {
    closed = true;
    wakeReaders();
  };
  const sink: MessageSink<Value> = {
    push(value) {
      if (closed) return;
      buffer.push(value);
      readers.shift()?.();
    },
    end: close,
    fail(error) {
      if (closed) return;
      failure = { error };
      close();
    },
  };
  const cleanUp = () => {
    cleaning ??= options.cleanUp();
    return cleaning;
  };

  return {
    async next() {
      if (!started && !closed) {
        started = true;
        options.start(sink);
      }
      while (buffer.length === 0 && !closed) await new Promise<void>((wake) => readers.push(wake));
      if (buffer.length > 0) return { done: false, value: buffer.shift()! };
      const failed = failure;
      failure = undefined;
      if (started) await cleanUp();
      if (failed) throw failed.error;
      return { done: true, value: undefined };
    },
    async return() {
      buffer.length = 0;
      failure = undefined;
      close();
      if (started) await cleanUp();
      return { done: true, value: undefined };
    },
    [Symbol.asyncIterator]() {
      return this;
    },
  };
}
