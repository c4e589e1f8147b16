// Keeps the runs of a session apart. A start is one attempt to run one message, from its reservation to its completion.
// A session has one at a time. Only after the user's stop is the next one accepted at once; it then waits until the
// stopped one has reported its end and the stop itself is over, so that neither can touch it.

export interface SessionStart {
  readonly sessionId: string;
  /** Aborted by the user's stop of this start. */
  readonly stop: AbortSignal;
  /**
   * Aborted by a pause. While the run is being prepared, this is the only way to pause it, since the adapter doesn't
   * know of it yet.
   */
  readonly pause: AbortSignal;
  /** Resolves when everything before this start is over. */
  readonly ready: Promise<void>;
  /** Gives up a start whose run hasn't begun. Does nothing afterwards. */
  release(): void;

  // For the run itself
  begin(): void;
  /** Allows the next start, which then waits until this one has ended. */
  giveBack(): void;
  /** Called when the end of the run has been reported to everybody. */
  end(): void;
}

interface Stop {
  /** The start that is being stopped. Absent if the session only had a run that could be resumed. */
  of: AbortController | undefined;
  done: Promise<void>;
  isUnderWay: boolean;
}

interface SessionState {
  /** The stop signal of the latest start, until that allows the next one. */
  current?: AbortController;
  /** The pause signal of the same start. */
  pause?: AbortController;
  latestStop?: Stop;
  /** Settles when all starts and stops so far are over. */
  everything: Promise<void>;
}

export class SessionStarts {
  readonly #sessions = new Map<string, SessionState>();
  readonly #onReleased: (sessionId: string) => void;

  /** `onReleased` is called when the session can be started again. */
  constructor(onReleased: (sessionId: string) => void) {
    this.#onReleased = onReleased;
  }

  reserve(sessionId: string): SessionStart {
    const session = this.#session(sessionId);
    if (session.current && !session.current.signal.aborted) {
      throw new Error("工作正在启动或运行中，请等待当前请求结束后再发送。");
    }
    const controller = new AbortController();
    const over = Promise.withResolvers<void>();
    const ready = session.everything;
    session.current = controller;
    session.pause = new AbortController();
    this.#follow(sessionId, session, over.promise);

    let hasBegun = false;
    const giveBack = () => {
      if (session.current !== controller) return;
      session.current = undefined;
      this.#onReleased(sessionId);
    };
    const end = () => {
      giveBack();
      over.resolve();
    };
    return {
      sessionId,
      stop: controller.signal,
      pause: session.pause.signal,
      ready,
      begin: () => {
        hasBegun = true;
      },
      release() {
        if (!hasBegun) end();
      },
      giveBack,
      end,
    };
  }

  isReserved(sessionId: string): boolean {
    return this.#sessions.get(sessionId)?.current !== undefined;
  }

  /** Also true while a run is still ending that has already allowed the next start. */
  isBusy(sessionId: string): boolean {
    return this.#sessions.has(sessionId);
  }

  /**
   * If the same start is being stopped already, returns that stop. Otherwise waits for an earlier stop and then runs
   * `work`.
   */
  stop(sessionId: string, work: () => Promise<void>): Promise<void> {
    const session = this.#session(sessionId);
    const { current, latestStop } = session;
    if (latestStop && latestStop.of === current && (current || latestStop.isUnderWay)) return latestStop.done;
    current?.abort();
    const done = latestStop?.isUnderWay ? latestStop.done.then(work, work) : work();
    const stop: Stop = { of: current, done, isUnderWay: true };
    session.latestStop = stop;
    const settled = done.then(
      () => {},
      () => {},
    );
    this.#follow(
      sessionId,
      session,
      settled.then(() => {
        stop.isUnderWay = false;
      }),
    );
    return done;
  }

  pause(sessionId: string): void {
    this.#sessions.get(sessionId)?.pause?.abort();
  }

  /** Pauses all runs, and resolves when they have ended. */
  async pauseAll(): Promise<void> {
    const sessions = [...this.#sessions.values()];
    for (const { pause } of sessions) pause?.abort();
    await Promise.all(sessions.map(({ everything }) => everything));
  }

  /** Waits until a stopped run has ended. Doesn't wait for a run that nobody has stopped. */
  async afterStop(sessionId: string): Promise<void> {
    const session = this.#sessions.get(sessionId);
    const isAtWork = session?.current?.signal.aborted === false;
    if (!isAtWork) await session?.everything;
  }

  #session(sessionId: string): SessionState {
    const known = this.#sessions.get(sessionId);
    if (known) return known;
    const session: SessionState = { everything: Promise.resolve() };
    this.#sessions.set(sessionId, session);
    return session;
  }

  /** Neither `everything` nor `work` ever rejects. */
  #follow(sessionId: string, session: SessionState, work: Promise<void>): void {
    const everything = Promise.all([session.everything, work]).then(() => {
      // Nothing has been started or stopped since, so the entry isn't needed any more.
      if (session.everything === everything && !session.current) this.#sessions.delete(sessionId);
    });
    session.everything = everything;
  }
}
