// Records the requests to models. Each is written to disk before it is sent, so that no usage is lost. Its cost is
// added to the account and to the work item in the same transaction.
import { randomUUID } from "node:crypto";
import type { Database } from "../database.ts";
import { chargeFor, type Price, type TokenCount } from "./money.ts";

export interface LedgerEntry {
  id: string;
  /**
   * Records the used tokens, or null if the answer didn't contain them. What it has cost is then unknown, unless the
   * model is free. Only the first call has an effect.
   */
  settle(tokens: TokenCount | null): void;
  /** Removes the request, since the provider has refused it and charges nothing. */
  drop(): void;
  /** Whether another model has given the last answer of this work item. */
  followsAnotherModel(): boolean;
}

interface Use {
  accountId: number;
  workId: string;
  modelId: string;
}

export class Ledger {
  readonly #db: Database;

  constructor(db: Database) {
    this.#db = db;
    // These requests were interrupted when the service was killed, so their usage isn't known.
    db.run("UPDATE requests SET state = 'UNKNOWN' WHERE state = 'PENDING'");
  }

  open(use: Use, price: Price | undefined): LedgerEntry {
    const id = randomUUID();
    this.#db.quickly(() =>
      this.#db.run(
        "INSERT INTO requests (id, account_id, work_id, model_id, state, created_at) VALUES (?, ?, ?, ?, 'PENDING', ?)",
        id,
        use.accountId,
        use.workId,
        use.modelId,
        Date.now(),
      ),
    );
    return {
      id,
      settle: (tokens) => this.#db.quickly(() => this.#settle(id, tokens, price)),
      drop: () => this.#db.quickly(() => this.#db.run("DELETE FROM requests WHERE id = ? AND state = 'PENDING'", id)),
      followsAnotherModel: () => (this.#lastModelOf(use.workId) ?? use.modelId) !== use.modelId,
    };
  }

  /** For requests with a fixed price. Must be called within a transaction. Each id is charged only once. */
  bookFixedPrice(id: string, { accountId, workId, modelId }: Use, charged: number): void {
    const booked = this.#db.run(
      `INSERT INTO requests (id, account_id, work_id, model_id, state, charged, created_at)
       VALUES (?, ?, ?, ?, 'SETTLED', ?, ?) ON CONFLICT (id) DO NOTHING`,
      id,
      accountId,
      workId,
      modelId,
      charged,
      Date.now(),
    );
    if (booked > 0) this.#addToTotals(id, charged);
  }

  #lastModelOf(workId: string): string | undefined {
    return this.#db.row<{ modelId: string }>(
      `SELECT model_id AS modelId FROM requests WHERE work_id = ? AND state = 'SETTLED'
       ORDER BY created_at DESC, rowid DESC LIMIT 1`,
      workId,
    )?.modelId;
  }

  #settle(id: string, tokens: TokenCount | null, price: Price | undefined): void {
    if (!tokens && price) {
      this.#db.run("UPDATE requests SET state = 'UNKNOWN' WHERE id = ? AND state = 'PENDING'", id);
      return;
    }
    const used: TokenCount = tokens ?? { input: 0, cached: 0, output: 0 };
    const charged = price ? Number(chargeFor(used, price)) : 0;
    this.#db.change(() => {
      const settled = this.#db.run(
        `UPDATE requests SET state = 'SETTLED', charged = ?, input_tokens = ?, cached_tokens = ?, output_tokens = ?
         WHERE id = ? AND state = 'PENDING'`,
        charged,
        used.input,
        used.cached,
        used.output,
        id,
      );
      if (settled > 0 && charged > 0) this.#addToTotals(id, charged);
    });
  }

  #addToTotals(id: string, charged: number): void {
    const add = (table: string, column: string) =>
      this.#db.run(
        `UPDATE ${table} SET charged = charged + ? WHERE id = (SELECT ${column} FROM requests WHERE id = ?)`,
        charged,
        id,
      );
    add("accounts", "account_id");
    add("work_items", "work_id");
  }
}
