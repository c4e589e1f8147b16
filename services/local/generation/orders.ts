// Orders for pictures and videos, and their files. An order is stored before the request is sent, so that each key
// orders only once, even if the service crashes. It is charged in the same transaction that marks it as successful.
import { randomBytes, randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { shareWork } from "@velmora/shared/utils/share-work.ts";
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
  /** The name in the offer, which doesn't depend on the provider. */
  model: string;
  /** The caller's key, which prevents a second order. */
  key: string;
  price: number;
  /** Only for videos. */
  resolution?: string;
  duration?: number;
}

export interface Order extends Omit<NewOrder, "resolution" | "duration"> {
  id: string;
  resolution: string | null;
  duration: number | null;
  status: OrderStatus;
  /** The provider's id of a video. */
  providerJob: string | null;
  progress: number | null;
  /** Why the order wasn't successful. */
  detail: string | null;
  /** The HTTP status, if the order was refused. */
  refusal: number | null;
  /** The random part of the file's address. */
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
    // These requests were interrupted by the end of the service, so it isn't known whether they have arrived.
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

  /** The videos that a provider is still creating. */
  listInMaking(): Order[] {
    return this.#db.rows<Order>(`${SELECT} WHERE status = 'running' AND provider_job IS NOT NULL`);
  }

  /** Fails if the credit isn't enough for this order and the account's running ones. */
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

  /** Called when the file is complete. */
  succeed(order: Order): Order {
    const { id, accountId, workId, model, price } = order;
    return this.#db.change(() => {
      this.#ledger.bookFixedPrice(id, { accountId, workId, modelId: model }, price);
      const kept = { ...order, expiresAt: Date.now() + KEPT_MS };
      return this.change(kept, { status: "succeeded", progress: null, detail: null });
    });
  }

  /** The path of the order's file, which may not exist yet. */
  pathOf({ id }: Order): string {
    return join(this.#folder, id);
  }

  /** Removes only the files. The orders stay, so that their keys can't order again. */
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

/** Makes sure that requests about the same order at the same time share the work. */
export class WorkOnOrders {
  readonly #atWork = new Map<string, Promise<Order>>();

  /** Returns the order when the running work has ended. If there is none, calls `start`. */
  join(order: Order, start?: () => Promise<Order>): Promise<Order> {
    if (!start) return this.#atWork.get(order.id) ?? Promise.resolve(order);
    return shareWork(this.#atWork, order.id, start);
  }

  async idle(): Promise<void> {
    await Promise.allSettled(this.#atWork.values());
  }
}
