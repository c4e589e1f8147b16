// The models that the account can use, and what they cost. Each model has one root key, shared by all sessions that use
// it. Each use gets a short-lived credential of that key, and only this is sent to the gateway. The root key is revoked
// with its last credential. All data about wallets and users must belong to the signed-in account.
import type {
  GrowthOverview,
  MissingAbilities,
  PaymentOrder,
  PersonalCatalogModel,
  PersonalPayments,
  PersonalQuota,
  PersonalQuotaRequest,
} from "@velmora/shared/types/personal.ts";
import { type TokenActivity, tokenActivitySchema } from "@velmora/shared/types/token-activity.ts";
import { CentralSession } from "./central-session.ts";

interface RootKey {
  modelId: string;
  /** The promise of the key's id. */
  keyId: Promise<string>;
  /** How many credentials it has, including those that are being requested. */
  uses: number;
  /** The ids of work items, by session and label. */
  readonly works: Map<string, string>;
}

interface WorkCredential {
  keyId: string;
  root: RootKey;
  releasing?: Promise<void>;
}

interface WorkItem {
  id: string;
  wallet_id: string;
  reference: string;
  source: string;
  used_cny: string;
}

/** A credential is valid for 15 minutes. The rest allows for a difference between the clocks. */
const LONGEST_LIFETIME_MS = 930_000;
const LONGEST_LABEL = 200;
const WORK_ITEMS_PAGE = "/api/model-cloud/work-items?payer=personal&limit=100";
const UNITS_PER_YUAN = 1_000_000_000n;

export class CentralAccount extends CentralSession {
  readonly #roots = new Map<string, RootKey>();
  readonly #credentials = new Map<string, WorkCredential>();

  protected override onSessionReplaced(): void {
    this.#roots.clear();
    this.#credentials.clear();
  }

  /** As reported with the latest list of models. */
  missingAbilities: MissingAbilities = {};

  async models(): Promise<PersonalCatalogModel[]> {
    const { models, missing = {} } = await this.request("/api/model-cloud/models?payer=personal");
    this.missingAbilities = missing;
    return models;
  }

  assertWallet(walletId: unknown): void {
    if (!this.user || walletId !== `personal-v1:${this.user.id}`) {
      throw new Error("中央返回了其他账户的额度归属");
    }
  }

  // --- Model keys ----------------------------------------------------------------------------------------------------

  /** Gets a credential with which this session can use this model. Pass it to `release` afterwards. */
  async authorize(sessionId: string, modelId: string, label = "个人 Agent 会话"): Promise<string> {
    const root = this.#root(modelId);
    // Increased before the first `await`, since another session's release could otherwise revoke the key.
    root.uses += 1;
    const workKey = JSON.stringify([sessionId, label]);
    try {
      const rootKeyId = await root.keyId;
      // Each request of a run has its own credential, but all of them belong to the same work item.
      const workId = root.works.get(workKey) ?? (await this.#openWork(rootKeyId, sessionId, label));
      root.works.set(workKey, workId);

      const path = `/api/model-cloud/work-items/${encodeURIComponent(workId)}/credentials`;
      const grant = await this.request(path, { key_id: rootKeyId });
      this.assertWallet(grant.work?.wallet_id);
      const lifetime = Date.parse(grant.expires_at) - Date.now();
      const isValid =
        this.#isFor(grant, modelId) &&
        grant.work.id === workId &&
        isWorkOf(grant.work, sessionId) &&
        grant.api_key &&
        lifetime > 0 &&
        lifetime <= LONGEST_LIFETIME_MS;
      if (!isValid) throw new Error("中央工作凭据已过期或归属不匹配");
      this.#credentials.set(grant.api_key, { keyId: grant.key_id, root });
      return grant.api_key;
    } catch (error) {
      root.works.delete(workKey);
      await this.#releaseRoot(root);
      throw error;
    }
  }

  async #openWork(rootKeyId: string, sessionId: string, label: string): Promise<string> {
    const work = await this.request("/api/model-cloud/work-items", {
      key_id: rootKeyId,
      reference: sessionId,
      label: label.slice(0, LONGEST_LABEL),
    });
    this.assertWallet(work.wallet_id);
    if (!isWorkOf(work, sessionId)) throw new Error("中央工作归属与个人会话不匹配");
    return work.id;
  }

  /** Revokes a credential. Calls for the same one share the request. If that fails, it can be tried again. */
  async release(credential: string): Promise<void> {
    const known = this.#credentials.get(credential);
    if (!known) return;
    known.releasing ??= this.#revoke(credential, known).finally(() => {
      known.releasing = undefined;
    });
    await known.releasing;
  }

  async #revoke(credential: string, { keyId, root }: WorkCredential): Promise<void> {
    await this.#deleteKey(keyId);
    this.#credentials.delete(credential);
    await this.#releaseRoot(root);
  }

  #root(modelId: string): RootKey {
    const known = this.#roots.get(modelId);
    if (known) return known;
    const root = { modelId, keyId: this.#requestRootKey(modelId), uses: 0, works: new Map() };
    this.#roots.set(modelId, root);
    root.keyId.catch(() => {
      if (this.#roots.get(modelId) === root) this.#roots.delete(modelId);
    });
    return root;
  }

  async #requestRootKey(modelId: string): Promise<string> {
    const body = { payer: "personal", model_id: modelId, refresh_token: this.refreshToken };
    const key = await this.request("/api/model-cloud/keys", body);
    if (!this.#isFor(key, modelId)) throw new Error("中央模型授权与可信网关不匹配");
    return key.key_id;
  }

  async #releaseRoot(root: RootKey): Promise<void> {
    root.uses -= 1;
    // Root keys that have failed or belong to an earlier login aren't in the list any more.
    if (root.uses > 0 || this.#roots.get(root.modelId) !== root) return;
    this.#roots.delete(root.modelId);
    await this.#deleteKey(await root.keyId);
  }

  async #deleteKey(keyId: string): Promise<void> {
    const path = `/api/model-cloud/keys/${encodeURIComponent(keyId)}`;
    await this.request(path, undefined, this.bearer, "DELETE");
  }

  #isFor(key: { key_id?: string; base_url?: string; model?: { id?: string } }, modelId: string): boolean {
    return Boolean(key.key_id) && key.base_url === this.gateway && key.model?.id === modelId;
  }

  // --- Wallet and use ------------------------------------------------------------------------------------------------

  /** The total cost of these sessions, with nine decimals. */
  async workUsage(sessionIds: readonly string[]): Promise<{ used_cny: string }> {
    const wanted = new Set(sessionIds);
    const found = new Set<string>();
    const counted = new Set<string>();
    let sum = 0n;
    let offset = 0;
    while (found.size < wanted.size) {
      const page: { work_items: WorkItem[]; total: number } = await this.request(`${WORK_ITEMS_PAGE}&offset=${offset}`);
      for (const item of page.work_items) {
        this.assertWallet(item.wallet_id);
        if (!wanted.has(item.reference) || counted.has(item.id)) continue;
        sum += parseUnits(item.used_cny);
        counted.add(item.id);
        found.add(item.reference);
      }
      offset += page.work_items.length;
      if (page.work_items.length === 0 || offset >= page.total) break;
    }
    const fraction = (sum % UNITS_PER_YUAN).toString().padStart(9, "0");
    return { used_cny: `${sum / UNITS_PER_YUAN}.${fraction}` };
  }

  async quota(): Promise<PersonalQuota> {
    const [wallet, ledger, works] = await Promise.all([
      this.request("/api/model-cloud/wallet?payer=personal"),
      this.request("/api/model-cloud/requests?payer=personal"),
      this.request(WORK_ITEMS_PAGE),
    ]);
    this.assertWallet(wallet.id);
    if (wallet.payer !== "personal" || wallet.mode !== "self_paid") throw new Error("中央个人钱包类型无效");

    const sessions = new Map<string, string>();
    const note = (work: WorkItem) => {
      this.assertWallet(work.wallet_id);
      sessions.set(work.id, work.reference);
    };
    for (const work of works.work_items) note(work);
    const requests: PersonalQuotaRequest[] = [];
    for (const row of ledger.requests) {
      if (row.actor_user_id !== this.user?.id) throw new Error("中央返回了其他账户的消费记录");
      if (row.work_id && !sessions.has(row.work_id)) {
        note(await this.request(`/api/model-cloud/work-items/${encodeURIComponent(row.work_id)}`));
      }
      requests.push({
        id: row.id,
        session_id: sessions.get(row.work_id) ?? "",
        model_id: row.model_id,
        state: row.state,
        charged_cny: row.charged_cny,
        created: Date.parse(row.created_at),
      });
    }
    return { balance_cny: wallet.available_cny, used_cny: wallet.used_cny, requests };
  }

  async tokenActivity(timezone: string): Promise<TokenActivity> {
    const path = `/api/model-cloud/activity?payer=personal&timezone=${encodeURIComponent(timezone)}`;
    const activity = tokenActivitySchema.parse(await this.request(path));
    this.assertWallet(activity.wallet_id);
    if (activity.user_id !== this.user?.id) throw new Error("统计账号与当前登录身份不一致");
    return activity;
  }

  // --- Payments and gifts --------------------------------------------------------------------------------------------

  async payments(): Promise<PersonalPayments> {
    const [config, { orders }] = await Promise.all([
      this.request("/api/model-cloud/payments/config?payer=personal"),
      this.request("/api/model-cloud/payments/orders?payer=personal"),
    ]);
    for (const order of orders) this.#assertOwnOrder(order);
    const disabled_reason = config.enabled === true ? null : (config.disabled_reason ?? "个人充值尚未开放");
    return { config: { ...config, currency: "CNY", credit_currency: "CNY", disabled_reason }, orders };
  }

  /** `intent` stands for the person's decision, so that a repeated request doesn't create another order. */
  async createOrder(amount: number, intent: string): Promise<void> {
    const body = { payer: "personal", amount_cny: amount, intent_id: intent };
    this.#assertOwnOrder(await this.request("/api/model-cloud/payments/orders", body));
  }

  async updateOrder(orderId: string, action: "verify" | "cancel"): Promise<void> {
    const path = `/api/model-cloud/payments/orders/${encodeURIComponent(orderId)}/${action}`;
    this.#assertOwnOrder(await this.request(path, {}));
  }

  #assertOwnOrder(order: PaymentOrder): void {
    this.assertWallet(order.wallet_id);
    if (order.payer !== "personal") throw new Error("中央订单付款归属无效");
  }

  growth(): Promise<GrowthOverview> {
    return this.request("/api/model-cloud/growth/overview");
  }
}

function isWorkOf(work: WorkItem, sessionId: string): boolean {
  return work.reference === sessionId && work.source === "individual";
}

/** Returns whole units of 10^-9 yuan. */
function parseUnits(amount: unknown): bigint {
  const match = typeof amount === "string" ? /^(\d+)(?:\.(\d{1,9}))?$/.exec(amount) : null;
  if (!match) throw new Error("服务未返回有效的工作累计费用");
  return BigInt(match[1]!) * UNITS_PER_YUAN + BigInt((match[2] ?? "").padEnd(9, "0"));
}
