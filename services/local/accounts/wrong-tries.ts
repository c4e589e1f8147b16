// Slows down attempts to guess a secret: a few are free, and after each further one the pause gets longer.
import { ServiceError } from "../http.ts";

const FREE_TRIES = 5;
const FIRST_PAUSE_MS = 60_000;
const LONGEST_PAUSE_MS = 15 * 60_000;

export class WrongTries {
  readonly #secret: string;
  readonly #failures = new Map<string, { count: number; pausedUntil: number }>();

  /** `secret` is the word for it in the error. */
  constructor(secret: string) {
    this.#secret = secret;
  }

  /**
   * Fails during a pause. Otherwise counts an attempt before it is checked, so that many at the same time can't all
   * pass. `forget` resets the count.
   */
  count(name: string): void {
    const key = name.toLowerCase();
    const before = this.#failures.get(key) ?? { count: 0, pausedUntil: 0 };
    const wait = before.pausedUntil - Date.now();
    if (wait > 0) {
      throw new ServiceError(429, `${this.#secret}错误次数过多，请在 ${Math.ceil(wait / 60_000)} 分钟后重试`, {
        "retry-after": String(Math.ceil(wait / 1000)),
      });
    }
    const count = before.count + 1;
    const pause = Math.min(FIRST_PAUSE_MS * 2 ** (count - FREE_TRIES), LONGEST_PAUSE_MS);
    this.#failures.set(key, { count, pausedUntil: count >= FREE_TRIES ? Date.now() + pause : 0 });
  }

  /** For one name, or for all. */
  forget(name?: string): void {
    if (name === undefined) this.#failures.clear();
    else this.#failures.delete(name.toLowerCase());
  }
}
