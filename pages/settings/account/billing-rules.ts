// Formats amounts, bills and recharge orders.
import type { PaymentConfig, PaymentOrder, PersonalQuotaRequest } from "@velmora/shared/types/personal.ts";

/** Formats an amount with two decimals, or as a dash if it is unknown. */
export function formatYuan(amount: string | number | undefined): string {
  return `¥${amount === undefined ? "—" : Number(amount).toFixed(2)}`.replace("¥-", "-¥");
}

/** Formats the cost of one request. Most cost less than 0.01 yuan, which must not be shown as zero. */
export function formatCharge(amount: string | null): string {
  if (amount === null) return "金额待核对";
  return Number(amount) > 0 && Number(amount) < 0.005 ? "不到 ¥0.01" : formatYuan(amount);
}

export function formatDateTime(time: string | number): string {
  return new Date(time).toLocaleString("zh-CN");
}

/** Returns the time in milliseconds. Some services return seconds. */
export function bookedAt({ created }: PersonalQuotaRequest): number {
  return created < 1e12 ? created * 1000 : created;
}

/** A service lists at least so many of the newest requests. */
const LISTED_REQUESTS = 100;

/**
 * Returns the total cost of the requests in the current local month, and the number of their sessions and chats.
 * `isWhole` is false if there may have been more of them.
 */
export function sumUpMonth(requests: readonly PersonalQuotaRequest[], now = new Date()) {
  const start = new Date(now.getFullYear(), now.getMonth(), 1).getTime();
  const recent = requests.filter((request) => bookedAt(request) >= start);
  return {
    charged: recent.reduce((sum, { charged_cny }) => sum + Number(charged_cny), 0),
    sessions: new Set(recent.map(({ session_id }) => session_id)).size,
    isWhole: recent.length < Math.max(requests.length, LISTED_REQUESTS),
  };
}

/** Returns the amount if the text is a whole number of yuan within the service's limits. */
export function parseCustomAmount(text: string, config: PaymentConfig | undefined): number | undefined {
  const { custom_min_cny: least = Infinity, custom_max_cny: most = Infinity } = config ?? {};
  const amount = Number(text);
  return /^[0-9]+$/.test(text) && Number.isSafeInteger(amount) && amount >= least && amount <= most
    ? amount
    : undefined;
}

export function pickRechargeOrder(orders: readonly PaymentOrder[]): PaymentOrder | undefined {
  return orders.find(({ status }) => status === "PENDING") ?? orders[0];
}

export function isRechargeQrActive({ status, code_url, expires_at }: PaymentOrder, now = Date.now()): boolean {
  return status === "PENDING" && Boolean(code_url?.startsWith("weixin://")) && Date.parse(expires_at) > now;
}

const ENDINGS: Partial<Record<PaymentOrder["status"], string>> = {
  PAID: "已到账",
  CLOSED: "已取消",
  FAILED: "支付失败",
};

export function describeRechargeOrder({ status, code_url, expires_at }: PaymentOrder, now = Date.now()): string {
  const ending = ENDINGS[status];
  if (ending) return ending;
  if (Date.parse(expires_at) <= now) return "二维码已过期，到账仍会核对";
  return code_url ? "等待你完成支付" : "支付结果待核对";
}
