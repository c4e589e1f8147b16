import type { PaymentConfig, PaymentOrder, PersonalQuotaRequest } from "@velmora/shared/types/personal.ts";
import { expect, test } from "vitest";
import {
  describeRechargeOrder,
  formatCharge,
  formatYuan,
  isRechargeQrActive,
  parseCustomAmount,
  sumUpMonth,
} from "./billing-rules.ts";

const NOW = Date.parse("2026-03-14T00:00:00Z");

test.each<[Partial<PaymentOrder>, string, boolean]>([
  [{}, "等待你完成支付", true],
  [{ code_url: "https://example.com/pay" }, "等待你完成支付", false],
  [{ code_url: null }, "支付结果待核对", false],
  [{ expires_at: new Date(NOW).toISOString() }, "二维码已过期，到账仍会核对", false],
  [{ expires_at: "soon" }, "等待你完成支付", false],
  [{ status: "PAID", expires_at: "2020-01-01" }, "已到账", false],
])("an order with %j is described as %s", (change, words, hasQr) => {
  const order = { status: "PENDING", code_url: "weixin://pay", expires_at: "2027-01-01", ...change } as PaymentOrder;
  expect([describeRechargeOrder(order, NOW), isRechargeQrActive(order, NOW)]).toEqual([words, hasQr]);
});

test("the cost of a request is never rounded to zero", () => {
  expect(["0.000280", "0", "0.006", "12.5", null].map(formatCharge)).toEqual([
    "不到 ¥0.01",
    "¥0.00",
    "¥0.01",
    "¥12.50",
    "金额待核对",
  ]);
});

test("an amount below zero has its sign in front", () => {
  expect(formatYuan("-3.8")).toBe("-¥3.80");
});

test("only whole yuan amounts within the limits are accepted", () => {
  const amounts = (config: Partial<PaymentConfig>) =>
    ["05", "4", "101", "5.0", "-5", "", "9".repeat(20)].flatMap(
      (text) => parseCustomAmount(text, config as PaymentConfig) ?? [],
    );
  expect(amounts({ custom_min_cny: 5, custom_max_cny: 100 })).toEqual([5]);
  expect(amounts({ custom_min_cny: 5 })).toEqual([5, 101]);
});

test("the month starts at local midnight, for timestamps in seconds and in milliseconds", () => {
  const start = new Date(2026, 2, 1).getTime();
  const requests = [
    { created: start - 1, charged_cny: "9", session_id: "old" },
    { created: start, charged_cny: "1.5", session_id: "a" },
    { created: start / 1000, charged_cny: "0.25", session_id: "a" },
    { created: start, charged_cny: null, session_id: "" },
  ] as PersonalQuotaRequest[];
  const now = new Date(2026, 2, 1, 8);
  expect(sumUpMonth(requests, now)).toEqual({ charged: 1.75, sessions: 2, isWhole: true });
  expect(sumUpMonth(Array(100).fill(requests[1]), now)).toMatchObject({ charged: 150, isWhole: false });
});
