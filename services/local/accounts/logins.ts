// Logins and their tokens. A renewal returns a new pair of tokens. The old refresh token stays valid until the new pair
// is used, so that a program that was killed before it could store the new pair is still signed in.
import { createHash, randomBytes, randomUUID } from "node:crypto";
import type { Database } from "../database.ts";
import { ServiceError } from "../http.ts";

const ACCESS_LIFETIME_MS = 15 * 60_000;
const REFRESH_LIFETIME_MS = 60 * 24 * 60 * 60_000;

export interface Login {
  loginId: string;
  accountId: number;
}

export interface TokenPair {
  access_token: string;
  refresh_token: string;
}

interface StoredToken extends Login {
  pair: number;
  usedPair: number;
}

export function newSecret(): string {
  return randomBytes(32).toString("base64url");
}

export function hashSecret(secret: string): string {
  return createHash("sha256").update(secret).digest("hex");
}

export class Logins {
  readonly #db: Database;

  constructor(db: Database) {
    this.#db = db;
    this.#removeExpired();
  }

  /** Must be called within a transaction. */
  open(accountId: number): TokenPair {
    const loginId = randomUUID();
    this.#db.run("INSERT INTO logins (id, account_id) VALUES (?, ?)", loginId, accountId);
    return this.#issue(loginId);
  }

  /**
   * Returns the login of an access token. Fails with status 401, which always means that the client should renew its
   * token.
   */
  authenticate(accessToken: string): Login {
    const token = this.#find(accessToken, "access");
    if (!token) throw new ServiceError(401, "登录已过期，请重新登录");
    this.#use(token);
    return { loginId: token.loginId, accountId: token.accountId };
  }

  refresh(refreshToken: string): Login & { tokens: TokenPair } {
    return this.#db.change(() => {
      const token = this.#find(refreshToken, "refresh");
      if (!token) throw new ServiceError(401, "登录已失效，请重新登录");
      this.#use(token);
      this.#db.run("DELETE FROM tokens WHERE login_id = ? AND expires_at <= ?", token.loginId, Date.now());
      return { loginId: token.loginId, accountId: token.accountId, tokens: this.#issue(token.loginId) };
    });
  }

  owns(loginId: string, refreshToken: string): boolean {
    return this.#find(refreshToken, "refresh")?.loginId === loginId;
  }

  /** Ends the login, its keys and its credentials. Does nothing if the token is unknown. */
  close(refreshToken: string): void {
    const loginId = this.#find(refreshToken, "refresh")?.loginId;
    if (loginId) this.#db.run("DELETE FROM logins WHERE id = ?", loginId);
  }

  closeAll(accountId: number): void {
    this.#db.run("DELETE FROM logins WHERE account_id = ?", accountId);
  }

  #issue(loginId: string): TokenPair {
    this.#db.run("UPDATE logins SET newest_pair = newest_pair + 1 WHERE id = ?", loginId);
    const tokens = { access_token: newSecret(), refresh_token: newSecret() };
    const store = (kind: "access" | "refresh", secret: string, lifetime: number) =>
      this.#db.run(
        `INSERT INTO tokens (hash, login_id, kind, pair, expires_at)
         SELECT ?, id, ?, newest_pair, ? FROM logins WHERE id = ?`,
        hashSecret(secret),
        kind,
        Date.now() + lifetime,
        loginId,
      );
    store("access", tokens.access_token, ACCESS_LIFETIME_MS);
    store("refresh", tokens.refresh_token, REFRESH_LIFETIME_MS);
    return tokens;
  }

  #find(secret: string, kind: "access" | "refresh"): StoredToken | undefined {
    return this.#db.row<StoredToken>(
      `SELECT login_id AS loginId, account_id AS accountId, pair, used_pair AS usedPair
       FROM tokens JOIN logins ON logins.id = login_id
       WHERE hash = ? AND kind = ? AND expires_at > ? AND (kind = 'access' OR pair >= used_pair)`,
      hashSecret(secret),
      kind,
      Date.now(),
    );
  }

  /**
   * When a new pair is used for the first time, the refresh tokens of older pairs end. Their access tokens may still be
   * in use, and expire by themselves.
   */
  #use({ loginId, pair, usedPair }: StoredToken): void {
    if (pair > usedPair) this.#db.run("UPDATE logins SET used_pair = ? WHERE id = ?", pair, loginId);
  }

  #removeExpired(): void {
    this.#db.change(() => {
      this.#db.run("DELETE FROM tokens WHERE expires_at <= ?", Date.now());
      this.#db.run("DELETE FROM logins WHERE id NOT IN (SELECT login_id FROM tokens)");
    });
  }
}
