// Logins and their tokens. A refresh gives a new pair of tokens; the former refresh token stays good until the new pair
// is first used, so that a program which was killed before it stored the new pair is still signed in.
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

  /** Within a change of the caller's. */
  open(accountId: number): TokenPair {
    const loginId = randomUUID();
    this.#db.run("INSERT INTO logins (id, account_id) VALUES (?, ?)", loginId, accountId);
    return this.#issue(loginId);
  }

  /** Whose access token this is. 401 tells the client to refresh, and is used for nothing else. */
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

  /** Ends the login with its keys and credentials. An unknown token changes nothing. */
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
   * The first use of a new pair ends the refresh tokens of earlier ones. Their access tokens may still be in use, and
   * expire by themselves.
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
