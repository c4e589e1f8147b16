// Stores passwords as scrypt hashes with a salt, and slows down attempts to guess them.

import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { ServiceError } from "../http.ts";
import { WrongTries } from "./wrong-tries.ts";

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt);
/** These values need 32 MB, which is the default limit of Node.js. */
const COST: ScryptOptions = { N: 32_768, r: 8, p: 1, maxmem: 64 * 1024 * 1024 };
const HASH_BYTES = 32;

/** Returns the salt and the hash, separated by a dot. */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16);
  const hash = await derive(password, salt, HASH_BYTES, COST);
  return `${salt.toString("base64url")}.${hash.toString("base64url")}`;
}

const NOBODY = `${randomBytes(16).toString("base64url")}.${randomBytes(HASH_BYTES).toString("base64url")}`;

/** Takes the same time if there is no stored password, so that nobody learns which names exist. */
async function matches(password: string, stored: string = NOBODY): Promise<boolean> {
  const [salt = "", hash = ""] = stored.split(".");
  const derived = await derive(password, Buffer.from(salt, "base64url"), HASH_BYTES, COST);
  return timingSafeEqual(derived, Buffer.from(hash, "base64url"));
}

export class PasswordCheck {
  readonly #wrong = new WrongTries("密码");

  /** Fails if the password is wrong. Wrong attempts are counted for `name`, whatever they are for. */
  async check(name: string, password: string, stored: string | undefined, refusal: string): Promise<void> {
    this.#wrong.count(name);
    if (!(await matches(password, stored))) throw new ServiceError(403, refusal);
    this.#wrong.forget(name);
  }

  /** For one name, or for all. */
  forget(name?: string): void {
    this.#wrong.forget(name);
  }
}
