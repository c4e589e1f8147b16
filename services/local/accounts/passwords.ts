// Keeps passwords as salted scrypt hashes, and slows down whoever tries one after the other.

import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { ServiceError } from "../http.ts";
import { WrongTries } from "./wrong-tries.ts";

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

/** Without a stored password, for an unknown name, this takes just as long. */
async function matches(password: string, stored: string = NOBODY): Promise<boolean> {
  const [salt = "", hash = ""] = stored.split(".");
  const derived = await derive(password, Buffer.from(salt, "base64url"), HASH_BYTES, COST);
  return timingSafeEqual(derived, Buffer.from(hash, "base64url"));
}

export class PasswordCheck {
  readonly #wrong = new WrongTries("密码");

  /** Passes for the right password only. `name` is what the wrong ones are counted for, whatever they were tried for. */
  async check(name: string, password: string, stored: string | undefined, refusal: string): Promise<void> {
    this.#wrong.count(name);
    if (!(await matches(password, stored))) throw new ServiceError(403, refusal);
    this.#wrong.forget(name);
  }

  /** Of one name, or of all. */
  forget(name?: string): void {
    this.#wrong.forget(name);
  }
}
