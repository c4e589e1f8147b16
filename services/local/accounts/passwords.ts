// Keeps passwords as salted scrypt hashes, and slows down whoever tries one after the other.
import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { ServiceError } from "../http.ts";

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt);
/** These need 32 MB, the limit that Node.js sets by default. */
const COST: ScryptOptions = { N: 32_768, r: 8, p: 1, maxmem: 64 * 1024 * 1024 };
const HASH_BYTES = 32;

/** Salt and hash, with a point between. */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16);
  const hash = await derive(password, salt, HASH_BYTES, COST);
  return `${salt.toString("base64url")}.${hash.toString("base64url")}`;
}

const NOBODY = `${randomBytes(16).toString("base64url")}.${randomBytes(HASH_BYTES).toString("base64url")}`;

/** Takes as long for an unknown name, given as nothing. */
async function matches(password: string, stored: string = NOBODY): Promise<boolean> {
  const [salt = "", hash = ""] = stored.split(".");
  const derived = await derive(password, Buffer.from(salt, "base64url"), HASH_BYTES, COST);
  return timingSafeEqual(derived, Buffer.from(hash, "base64url"));
}

const FREE_TRIES = 5;
const FIRST_PAUSE_MS = 60_000;
const LONGEST_PAUSE_MS = 15 * 60_000;

export class PasswordCheck {
  readonly #failures = new Map<string, { count: number; pausedUntil: number }>();

  /** Passes for the right password only. `name` is what the wrong ones are counted for, whatever they were tried for. */
  async check(name: string, password: string, stored: string | undefined, refusal: string): Promise<void> {
    const key = name.toLowerCase();
    const before = this.#failures.get(key) ?? { count: 0, pausedUntil: 0 };
    const wait = before.pausedUntil - Date.now();
    if (wait > 0) {
      throw new ServiceError(429, `密码错误次数过多，请在 ${Math.ceil(wait / 60_000)} 分钟后重试`, {
        "retry-after": String(Math.ceil(wait / 1000)),
      });
    }
    // Counted before the slow comparison, or tries sent together would all pass.
    const count = before.count + 1;
    const pause = Math.min(FIRST_PAUSE_MS * 2 ** (count - FREE_TRIES), LONGEST_PAUSE_MS);
    this.#failures.set(key, { count, pausedUntil: count >= FREE_TRIES ? Date.now() + pause : 0 });
    if (!(await matches(password, stored))) throw new ServiceError(403, refusal);
    this.#failures.delete(key);
  }

  /** Of one name, or of all. */
  forget(name?: string): void {
    if (name === undefined) this.#failures.clear();
    else this.#failures.delete(name.toLowerCase());
  }
}
