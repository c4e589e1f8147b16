// The service's database. It has one connection, which is used synchronously, so that each change is one transaction
// without any waiting in it.

import { closeSync, openSync, statSync } from "node:fs";
import { DatabaseSync, type StatementSync } from "node:sqlite";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";

/**
 * Times are in milliseconds since 1970, amounts of money in units of 10^-9 yuan. Tokens are stored as SHA-256 hashes.
 */
const FIRST_TABLES = `
  CREATE TABLE accounts (
    id INTEGER PRIMARY KEY,
    username TEXT NOT NULL UNIQUE COLLATE NOCASE,
    display_name TEXT NOT NULL,
    email TEXT NOT NULL UNIQUE COLLATE NOCASE,
    email_verified INTEGER NOT NULL,
    phone TEXT NOT NULL,
    password TEXT NOT NULL,
    charged INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE logins (
    id TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    newest_pair INTEGER NOT NULL DEFAULT 0,
    used_pair INTEGER NOT NULL DEFAULT 0
  ) STRICT;
  CREATE INDEX logins_of_account ON logins (account_id);

  CREATE TABLE tokens (
    hash TEXT PRIMARY KEY,
    login_id TEXT NOT NULL REFERENCES logins ON DELETE CASCADE,
    kind TEXT NOT NULL CHECK (kind IN ('access', 'refresh')),
    pair INTEGER NOT NULL,
    expires_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX tokens_of_login ON tokens (login_id);

  CREATE TABLE root_keys (
    id TEXT PRIMARY KEY,
    login_id TEXT NOT NULL REFERENCES logins ON DELETE CASCADE,
    model_id TEXT NOT NULL
  ) STRICT;
  CREATE INDEX root_keys_of_login ON root_keys (login_id);

  CREATE TABLE work_items (
    id TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    reference TEXT NOT NULL,
    label TEXT NOT NULL,
    charged INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL,
    UNIQUE (account_id, reference)
  ) STRICT;

  CREATE TABLE credentials (
    id TEXT PRIMARY KEY,
    hash TEXT NOT NULL UNIQUE,
    root_id TEXT NOT NULL REFERENCES root_keys ON DELETE CASCADE,
    work_id TEXT NOT NULL REFERENCES work_items ON DELETE CASCADE,
    expires_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX credentials_of_root ON credentials (root_id);
  CREATE INDEX credentials_of_work ON credentials (work_id);

  CREATE TABLE requests (
    id TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    work_id TEXT NOT NULL REFERENCES work_items ON DELETE CASCADE,
    model_id TEXT NOT NULL,
    state TEXT NOT NULL CHECK (state IN ('PENDING', 'SETTLED', 'UNKNOWN')),
    charged INTEGER,
    input_tokens INTEGER NOT NULL DEFAULT 0,
    cached_tokens INTEGER NOT NULL DEFAULT 0,
    output_tokens INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX requests_of_account ON requests (account_id, created_at);
  CREATE INDEX requests_of_work ON requests (work_id);
`;

/** The files of the media service. Their ids are their names in its folder. */
const MEDIA_TABLE = `
  CREATE TABLE media (
    id TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    sha256 TEXT NOT NULL,
    media_type TEXT NOT NULL,
    secret TEXT NOT NULL UNIQUE,
    expires_at INTEGER NOT NULL,
    UNIQUE (account_id, sha256)
  ) STRICT;
`;

/** `revision` is that of the account's memory when the entry was last changed. `sources` is JSON text. */
const MEMORY_TABLES = `
  CREATE TABLE memory_states (
    account_id INTEGER PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
    enabled INTEGER NOT NULL DEFAULT 1,
    revision INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE memories (
    id TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    topic TEXT NOT NULL,
    content TEXT NOT NULL,
    sources TEXT NOT NULL,
    updated_at INTEGER NOT NULL,
    revision INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX memories_of_account ON memories (account_id);

  CREATE TABLE memory_versions (
    memory_id TEXT NOT NULL REFERENCES memories ON DELETE CASCADE,
    at INTEGER NOT NULL,
    reason TEXT NOT NULL,
    content TEXT NOT NULL
  ) STRICT;
  CREATE INDEX versions_of_memory ON memory_versions (memory_id);
`;

/** `details` contains the screenshots. It is the last column, so that it isn't read for a list. */
const REPORTS_TABLE = `
  CREATE TABLE reports (
    id TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    summary TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending',
    reply TEXT NOT NULL,
    fixed_version TEXT NOT NULL DEFAULT '',
    created_at INTEGER NOT NULL,
    details TEXT NOT NULL
  ) STRICT;
  CREATE INDEX reports_of_account ON reports (account_id);
`;

/** Orders for pictures and videos. Their ids are the names of their files. */
const ORDERS_TABLE = `
  CREATE TABLE orders (
    id TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    work_id TEXT NOT NULL REFERENCES work_items ON DELETE CASCADE,
    model TEXT NOT NULL,
    key TEXT NOT NULL,
    price INTEGER NOT NULL,
    resolution TEXT,
    duration INTEGER,
    status TEXT NOT NULL CHECK (status IN ('running', 'succeeded', 'failed', 'violation', 'unknown')),
    provider_job TEXT,
    progress REAL,
    detail TEXT,
    refusal INTEGER,
    secret TEXT NOT NULL UNIQUE,
    expires_at INTEGER NOT NULL,
    UNIQUE (account_id, model, key)
  ) STRICT;
`;

/** Not a new version of the format, since older programs can open the file and don't need this table. */
const FIRST_ORIGIN_TABLE = "CREATE TABLE IF NOT EXISTS first_origin (origin TEXT NOT NULL) STRICT;";

/** The tables that each version of the format has added. */
const FORMAT = [FIRST_TABLES, MEDIA_TABLE, MEMORY_TABLES, REPORTS_TABLE, ORDERS_TABLE];

/** Result codes of SQLite. The higher bits only contain details. */
const DAMAGED = [11, 26];

function isDamage(error: unknown): boolean {
  return DAMAGED.includes(Number((error as { errcode?: number }).errcode) & 0xff);
}

export class Database {
  readonly #db: DatabaseSync;
  /** Compiled statements, so that each is compiled only once. */
  readonly #statements = new Map<string, StatementSync>();

  /** `hasRunBefore` is true if there was a database before. An empty file then counts as damaged. */
  constructor(path: string, hasRunBefore = false) {
    const isEmptied = hasRunBefore && statSync(path, { throwIfNoEntry: false })?.size === 0;
    try {
      if (isEmptied) throw new Error("文件是空的");
      // SQLite gives its additional files the same permissions.
      closeSync(openSync(path, "a", 0o600));
      this.#db = new DatabaseSync(path, { timeout: 5_000 });
      this.#db.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;");
      this.#prepareTables();
    } catch (error) {
      const hint =
        isEmptied || isDamage(error)
          ? "请从备份恢复这个文件；或者把它移走，然后重新注册账号。"
          : "文件本身没有损坏，请留着它，排除原因后再启动。";
      throw new Error(`无法打开本机服务的数据库 ${path}：${errorMessage(error)}。${hint}`, { cause: error });
    }
  }

  #prepareTables(): void {
    const version = this.row<{ user_version: number }>("PRAGMA user_version")!.user_version;
    if (version > FORMAT.length) throw new Error(`格式版本 ${version} 来自更新的程序`);
    if (version === FORMAT.length) return;
    const missing = FORMAT.slice(version).join("");
    this.change(() => this.#db.exec(`${missing} PRAGMA user_version = ${FORMAT.length};`));
  }

  /**
   * The address at which the accounts were first served. Their data folders are named after it, so it never changes.
   */
  firstOrigin(present: string): string {
    this.#db.exec(FIRST_ORIGIN_TABLE);
    this.run("INSERT INTO first_origin SELECT ? WHERE NOT EXISTS (SELECT * FROM first_origin)", present);
    return this.row<{ origin: string }>("SELECT origin FROM first_origin")!.origin;
  }

  row<Row>(sql: string, ...values: (string | number)[]): Row | undefined {
    return this.#statement(sql).get(...values) as Row | undefined;
  }

  rows<Row>(sql: string, ...values: (string | number)[]): Row[] {
    return this.#statement(sql).all(...values) as Row[];
  }

  /** Returns the number of changed rows. */
  run(sql: string, ...values: (string | number | null)[]): number {
    return Number(this.#statement(sql).run(...values).changes);
  }

  /** Makes all changes of `work` or none. It must be synchronous. */
  change<Result>(work: () => Result): Result {
    this.#db.exec("BEGIN IMMEDIATE");
    try {
      const result = work();
      this.#db.exec("COMMIT");
      return result;
    } catch (error) {
      // If the disk is full, SQLite has already rolled back by itself.
      if (this.#db.isTransaction) this.#db.exec("ROLLBACK");
      throw error;
    }
  }

  /**
   * Makes a change without waiting for the disk, for data that is written with each model request. A power cut may undo
   * the last ones.
   */
  quickly<Result>(work: () => Result): Result {
    this.#db.exec("PRAGMA synchronous = NORMAL");
    try {
      return work();
    } finally {
      this.#db.exec("PRAGMA synchronous = FULL");
    }
  }

  close(): void {
    this.#statements.clear();
    this.#db.close();
  }

  #statement(sql: string): StatementSync {
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = this.#db.prepare(sql);
      this.#statements.set(sql, statement);
    }
    return statement;
  }
}
