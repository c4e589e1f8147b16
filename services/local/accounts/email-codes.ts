// Codes with six digits to check an e-mail address. The service sends no e-mails, so the code is in the answer or in
// the log. Codes are kept in memory. After a restart, people have to request a new one.

import { randomBytes, randomInt } from "node:crypto";
import { ServiceError } from "../http.ts";
import { WrongTries } from "./wrong-tries.ts";

const LIFETIME_S = 600;
const RETRY_AFTER_S = 10;
const WRONG_TRIES = 5;

export type CodePurpose = "register" | "reset" | "verify";

interface OpenCode {
  purpose: CodePurpose;
  email: string;
  code: string;
  wrong: number;
  expiresAt: number;
}

export interface CodeReply {
  message: string;
  request_id: string;
  expires_in: number;
  retry_after: number;
}

export function codeReply(requestId: string, message: string): CodeReply {
  return { message, request_id: requestId, expires_in: LIFETIME_S, retry_after: RETRY_AFTER_S };
}

export function newRequestId(): string {
  return randomBytes(16).toString("hex");
}

export class EmailCodes {
  readonly #open = new Map<string, OpenCode>();
  /** By purpose and address, but for all new accounts together. Not reset by a new code. */
  readonly #wrong = new WrongTries("验证码");
  /** By address: when another code can be requested. */
  readonly #nextAsk = new Map<string, number>();

  /** Fails if the caller hasn't waited for `retry_after`, for known and unknown addresses. */
  refuseEarlyAsk(email: string): void {
    for (const [address, time] of this.#nextAsk) if (time <= Date.now()) this.#nextAsk.delete(address);
    const address = email.toLowerCase();
    if (this.#nextAsk.has(address)) {
      throw new ServiceError(429, "验证码获取过于频繁，请稍后再试", { "retry-after": String(RETRY_AFTER_S) });
    }
    this.#nextAsk.set(address, Date.now() + RETRY_AFTER_S * 1000);
  }

  forgetFailures(): void {
    this.#wrong.forget();
    this.#nextAsk.clear();
  }

  create(purpose: CodePurpose, email: string): { requestId: string; code: string } {
    for (const [id, { expiresAt }] of this.#open) if (expiresAt <= Date.now()) this.#open.delete(id);
    const requestId = newRequestId();
    const code = String(randomInt(1_000_000)).padStart(6, "0");
    this.#open.set(requestId, { purpose, email, code, wrong: 0, expiresAt: Date.now() + LIFETIME_S * 1000 });
    return { requestId, code };
  }

  /** Returns the address that the code belongs to. The code stays valid until `consume` is called. */
  check(purpose: CodePurpose, requestId: string, code: string): string {
    const open = this.#open.get(requestId);
    if (open?.purpose !== purpose || open.expiresAt <= Date.now()) {
      throw new ServiceError(403, "验证码已失效，请重新获取");
    }
    // Whoever guesses his way to a new account can name another address each time.
    const tried = purpose === "register" ? purpose : `${purpose} ${open.email}`;
    this.#wrong.count(tried);
    if (open.code === code) {
      this.#wrong.forget(tried);
      return open.email;
    }
    open.wrong += 1;
    if (open.wrong >= WRONG_TRIES) this.consume(requestId);
    throw new ServiceError(403, "验证码错误");
  }

  consume(requestId: string): void {
    this.#open.delete(requestId);
  }
}
