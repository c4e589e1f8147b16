// Functions for loans, savings and investments. Amounts that the person pays are negative.
import { type Call, ofNumbers, type Rules } from "../call.ts";
import { sum } from "../lists.ts";
import { FAULT, type Scalar, toNumber } from "../values.ts";

/** Returns 1 if payments are made at the beginning of each period, which any `due` other than 0 means. */
const begun = (due: number) => Number(due !== 0);

function futureValue(rate: number, periods: number, payment: number, present = 0, due = 0): number {
  if (rate === 0) return -(present + payment * periods);
  const growth = (1 + rate) ** periods;
  return -(present * growth + (payment * (1 + rate * begun(due)) * (growth - 1)) / rate);
}

function presentValue(rate: number, periods: number, payment: number, future = 0, due = 0): number {
  if (rate === 0) return -(future + payment * periods);
  const growth = (1 + rate) ** periods;
  return -(future + (payment * (1 + rate * begun(due)) * (growth - 1)) / rate) / growth;
}

function payment(rate: number, periods: number, present: number, future = 0, due = 0): number {
  if (rate === 0) return -(present + future) / periods;
  const growth = (1 + rate) ** periods;
  return (-(present * growth + future) * rate) / ((1 + rate * begun(due)) * (growth - 1));
}

function periods(rate: number, amount: number, present: number, future = 0, due = 0): number {
  if (rate === 0) return -(present + future) / amount;
  const each = (amount * (1 + rate * begun(due))) / rate;
  return Math.log((each - future) / (present + each)) / Math.log(1 + rate);
}

/** Returns the part of a period's payment that is interest. */
function interest(rate: number, period: number, count: number, present: number, future = 0, due = 0): number {
  if (period < 1 || period > count) return Number.NaN;
  if (due && period === 1) return 0;
  const amount = payment(rate, count, present, future, due);
  const owed = futureValue(rate, period - 1 - begun(due), amount, present, due);
  return (due ? owed - amount : owed) * rate;
}

function repayment(rate: number, period: number, count: number, present: number, future = 0, due = 0): number {
  return payment(rate, count, present, future, due) - interest(rate, period, count, present, future, due);
}

/** Adds up the interest or the repayments of the periods from `first` to `last`. */
const cumulated =
  (rule: typeof interest) => (rate: number, count: number, present: number, first: number, last: number, due: number) =>
    first < 1 || last < first
      ? Number.NaN
      : sum(Array.from({ length: last - first + 1 }, (_, at) => rule(rate, first + at, count, present, 0, due)));

/**
 * Finds the rate for which the rule returns 0. Newton's method is tried first. If it fails, looks for a change of sign,
 * and halves the interval around it.
 */
function solve(rule: (rate: number) => number, guess: number): Scalar {
  let rate = guess;
  for (let step = 0; step < 50; step++) {
    const value = rule(rate);
    const width = Math.max(Math.abs(rate), 1e-3) * 1e-6;
    const next = rate - (value * 2 * width) / (rule(rate + width) - rule(rate - width));
    if (!Number.isFinite(next) || next <= -1) break;
    if (Math.abs(next - rate) < 1e-13 * Math.max(1, Math.abs(next))) return next;
    rate = next;
  }
  let low = -0.9999;
  let high = low;
  for (let step = 0.001; high < 1e6; step *= 1.1) {
    [low, high] = [high, high + step];
    if (rule(low) * rule(high) > 0 || Number.isNaN(rule(low))) continue;
    for (let halving = 0; halving < 100; halving++) {
      const middle = (low + high) / 2;
      if (rule(low) * rule(middle) <= 0) high = middle;
      else low = middle;
    }
    return (low + high) / 2;
  }
  return FAULT.number;
}

/**
 * Returns the value of payments at the time of the first one. `times` are in periods since then. Without them, there is
 * one payment in each period.
 */
const worth = (rate: number, payments: readonly number[], times?: readonly number[]) =>
  sum(payments.map((amount, at) => amount / (1 + rate) ** (times?.[at] ?? at)));

const hasBothSigns = (payments: readonly number[]) =>
  payments.some((amount) => amount > 0) && payments.some((amount) => amount < 0);

/** Returns payments with their dates, which are given in years since the first one. */
function dated(call: Call, payments: number, days: number) {
  const [amounts, dates] = [call.numbers(payments, payments + 1), call.numbers(days, days + 1)];
  if (amounts.length !== dates.length) throw FAULT.number;
  return { amounts, years: dates.map((day) => (Math.floor(day) - Math.floor(dates[0]!)) / 365) };
}

/** Returns how much value is lost in a period, if each period takes the same share of what is left. */
function declining(cost: number, salvage: number, life: number, period: number, factor = 2): number {
  const share = Math.min(factor / life, 1);
  const rest = (after: number) => Math.max(cost * (1 - share) ** after, Math.min(salvage, cost));
  return rest(period - 1) - rest(period);
}

export const FINANCE: Rules = {
  ...ofNumbers({
    FV: futureValue,
    PV: presentValue,
    PMT: payment,
    NPER: periods,
    IPMT: interest,
    PPMT: repayment,
    CUMIPMT: cumulated(interest),
    CUMPRINC: cumulated(repayment),
    RATE: (count, amount, present, future = 0, due = 0, guess = 0.1) =>
      solve((rate) => presentValue(rate, count, amount, future, due) - present, guess),
    SLN: (cost, salvage, life) => (life === 0 ? FAULT.division : (cost - salvage) / life),
    SYD: (cost, salvage, life, period) => ((cost - salvage) * (life - period + 1) * 2) / (life * (life + 1)),
    DDB: declining,
    EFFECT: (rate, count) => (1 + rate / Math.trunc(count)) ** Math.trunc(count) - 1,
    NOMINAL: (rate, count) => ((1 + rate) ** (1 / Math.trunc(count)) - 1) * Math.trunc(count),
    RRI: (count, present, future) => (future / present) ** (1 / count) - 1,
  }),
  NPV: (call) => call.spread((rate) => worth(toNumber(rate), call.numbers(1)) / (1 + toNumber(rate)), 0),
  IRR(call) {
    const payments = call.numbers(0, 1);
    return hasBothSigns(payments) ? solve((rate) => worth(rate, payments), call.number(1, 0.1)) : FAULT.number;
  },
  XNPV(call) {
    const { amounts, years } = dated(call, 1, 2);
    return worth(call.number(0), amounts, years);
  },
  XIRR(call) {
    const { amounts, years } = dated(call, 0, 1);
    return hasBothSigns(amounts) ? solve((rate) => worth(rate, amounts, years), call.number(2, 0.1)) : FAULT.number;
  },
};
