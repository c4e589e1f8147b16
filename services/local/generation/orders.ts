// The orders for pictures and videos, and their files. An order stands on disk before it goes out, so that its key orders only
// once, whatever happens to the service. It is charged in the same change that calls it a success.
import { randomBytes, randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Database } from "../database.ts";
import { ServiceError } from "../http.ts";
import type { Ledger } from "../wallet/ledger.ts";
import { formatYuan } from "../wallet/money.ts";
import { usedBy } from "../wallet/wallet.ts";

const KEPT_MS = 7 * 24 * 3_600_000;

export type OrderStatus = "running" | "succeeded" | "failed" | "violation" | "unknown";

export interface NewOrder {
  accountId: number;
  workId: string;
  /** The offer's name, whichever provider serves it. */
  model: string;
  /** The caller's idempotency key. */
  key: string;
  price: number;
  /** Of a video. */
  resolution?: string;
  duration?: number;
}

export interface Order extends Omit<NewOrder, "resolution" | "duration"> {
  id: string;
  resolution: string | null;
  duration: number | null;
  status: OrderStatus;
  /** The provider's own id of a video. */
  providerJob: string | null;
  progress: number | null;
  /** Why it is no success. */
  detail: string | null;
  /** The HTTP status, when it was not accepted at all. */
  refusal: number | null;
  /** The random part of its file's address. */
  secret: string;
  expiresAt: number;
}

export type OrderChange = Partial<Pick<Order, "status" | "providerJob" | "progress" | "detail" | "refusal">>;

const SELECT = `SELECT id, account_id AS accountId, work_id AS workId, model, key, price, resolution, duration, status,
  provider_job AS providerJob, progress, detail, refusal, secret, expires_at AS expiresAt FROM orders`;

export class Orders {
  readonly #db: Database;
  readonly #ledger: Ledger;
  readonly #folder: string;

  constructor(db: Database, ledger: Ledger, folder: string) {
    this.#db = db;
    this.#ledger = ledger;
    this.#folder = folder;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // These requests were being sent when the service ended, so nobody knows whether they have arrived.
    db.run("UPDATE orders SET status = 'unknown' WHERE status = 'running' AND provider_job IS NULL");
    this.removeOld();
  }

  byId(accountId: number, id: string): Order | undefined {
    return this.#db.row<Order>(`${SELECT} WHERE account_id = ? AND id = ?`, accountId, id);
  }

  byKey(accountId: number, model: string, key: string): Order | undefined {
    return this.#db.row<Order>(`${SELECT} WHERE account_id = ? AND model = ? AND key = ?`, accountId, model, key);
  }

  bySecret(secret: string): Order | undefined {
    return this.#db.row<Order>(`${SELECT} WHERE secret = ?`, secret);
  }

  /** The videos that a provider is making. */
  listInMaking(): Order[] {
    return this.#db.rows<Order>(`${SELECT} WHERE status = 'running' AND provider_job IS NOT NULL`);
  }

  /** Refused when the credit doesn't cover it together with the account's orders that are under way. */
  open({ accountId, workId, model, key, price, resolution, duration }: NewOrder, credit: bigint): Order {
    const { promised } = this.#db.row<{ promised: number }>(
      "SELECT coalesce(sum(price), 0) AS promised FROM orders WHERE account_id = ? AND status = 'running'",
      accountId,
    )!;
    if (usedBy(this.#db, accountId) + BigInt(promised + price) > credit) {
      const needed = formatYuan(BigInt(price));
      throw new ServiceError(402, `使用额度不足：本次需要 ${needed} 元。可在 models.json 中调高 credit_cny`);
    }
    const id = randomUUID();
    this.#db.run(
      `INSERT INTO orders (id, account_id, work_id, model, key, price, resolution, duration, status, secret, expires_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, 'running', ?, ?)`,
      id,
      accountId,
      workId,
      model,
      key,
      price,
      resolution ?? null,
      duration ?? null,
      randomBytes(32).toString("hex"),
      Date.now() + KEPT_MS,
    );
    return this.byId(accountId, id)!;
  }

  change(order: Order, change: OrderChange): Order {
    const changed = { ...order, ...change };
    const { status, providerJob, progress, detail, refusal, expiresAt, id } = changed;
    this.#db.run(
      "UPDATE orders SET status = ?, provider_job = ?, progress = ?, detail = ?, refusal = ?, expires_at = ? WHERE id = ?",
      status,
      providerJob,
      progress,
      detail,
      refusal,
      expiresAt,
      id,
    );
    return changed;
  }

  /** Once its file is whole. */
  succeed(order: Order): Order {
    const { id, accountId, workId, model, price } = order;
    return this.#db.change(() => {
      this.#ledger.bookFixedPrice(id, { accountId, workId, modelId: model }, price);
      const kept = { ...order, expiresAt: Date.now() + KEPT_MS };
      return this.change(kept, { status: "succeeded", progress: null, detail: null });
    });
  }

  /** Where its file lies, or will. */
  pathOf({ id }: Order): string {
    return join(this.#folder, id);
  }

  /** The order itself stays: its key must not order again. */
  removeOld(): void {
    const now = Date.now();
    this.#db.run("UPDATE orders SET status = 'unknown' WHERE status = 'running' AND expires_at <= ?", now);
    const kept = new Set(this.#db.rows<Order>("SELECT id FROM orders WHERE expires_at > ?", now).map(({ id }) => id));
    for (const name of readdirSync(this.#folder)) if (!kept.has(name)) rmSync(join(this.#folder, name));
  }
}

export function hasFile({ status, expiresAt }: Order): boolean {
  return status === "succeeded" && expiresAt > Date.now();
}

/** Lets all who ask about one order at the same time share the work on it. */
export class WorkOnOrders {
  readonly #atWork = new Map<string, Promise<Order>>();

  /** The order once the work that is under way has ended. Without such work, `start` begins it. */
  join(order: Order, start?: () => Promise<Order>): Promise<Order> {
    const known = this.#atWork.get(order.id);
    if (known || !start) return known ?? Promise.resolve(order);
    const work = start().finally(() => this.#atWork.delete(order.id));
    this.#atWork.set(order.id, work);
    return work;
  }

  async idle(): Promise<void> {
    await Promise.allSettled(this.#atWork.values());
  }
}
