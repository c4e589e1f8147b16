// The ledger of requests to models. A row stands on disk before its request goes out, so that no use is ever lost;
// what a request cost is added to its account and to its work item in the same change.
import { randomUUID } from "node:crypto";
import type { Database } from "../database.ts";
import { chargeFor, type Price, type TokenCount } from "./money.ts";

export interface LedgerEntry {
  id: string;
  /** With the used tokens, or null when the answer named none. Only the first call counts. */
  settle(tokens: TokenCount | null): void;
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
    // Under way when the service was killed: nobody knows what they used.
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
    return { id, settle: (tokens) => this.#db.quickly(() => this.#settle(id, tokens, price)) };
  }

  /** For what costs the same whatever it takes. To be called within a change; an id is charged only once. */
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

  #settle(id: string, tokens: TokenCount | null, price: Price | undefined): void {
    if (!tokens) {
      this.#db.run("UPDATE requests SET state = 'UNKNOWN' WHERE id = ? AND state = 'PENDING'", id);
      return;
    }
    const charged = price ? Number(chargeFor(tokens, price)) : 0;
    this.#db.change(() => {
      const settled = this.#db.run(
        `UPDATE requests SET state = 'SETTLED', charged = ?, input_tokens = ?, cached_tokens = ?, output_tokens = ?
         WHERE id = ? AND state = 'PENDING'`,
        charged,
        tokens.input,
        tokens.cached,
        tokens.output,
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
