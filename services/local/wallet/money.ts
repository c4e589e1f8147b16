// Amounts of money are whole units of 10^-9 yuan, so that nothing is lost by rounding. In requests and answers they are
// decimal texts.
import * as z from "zod";

const UNITS_PER_YUAN = 1_000_000_000n;
const TOKENS_PER_PRICE = 1_000_000n;

/** A decimal text, or a number if it was written by a person. */
export const yuanSchema = z
  .union([z.string(), z.number()])
  .transform(String)
  .pipe(z.string().regex(/^\d+(?:\.\d{1,9})?$/, "金额应为不超过九位小数的数字"))
  .transform(parseYuan);

export function parseYuan(text: string): bigint {
  const [whole = "0", fraction = ""] = text.split(".");
  return BigInt(whole) * UNITS_PER_YUAN + BigInt(fraction.padEnd(9, "0"));
}

export function formatYuan(units: bigint): string {
  const sign = units < 0n ? "-" : "";
  const size = units < 0n ? -units : units;
  const fraction = (size % UNITS_PER_YUAN).toString().padStart(9, "0").replace(/0+$/, "");
  return `${sign}${size / UNITS_PER_YUAN}${fraction && `.${fraction}`}`;
}

/** Prices per million tokens. */
export interface Price {
  input: bigint;
  /** For what the provider reads from its cache. */
  cached: bigint;
  /** For what it writes there. */
  written: bigint;
  output: bigint;
}

export interface TokenCount {
  /** Includes what was read from the cache and what was written to it. */
  input: number;
  cached: number;
  written?: number;
  /** The part of `written` that is kept for an hour instead of some minutes. */
  writtenForHour?: number;
  output: number;
}

/** Rounded up, so that no used token is free. */
export function chargeFor(
  { input, cached, written = 0, writtenForHour = 0, output }: TokenCount,
  price: Price,
): bigint {
  const parts: [tokens: number, price: bigint][] = [
    [input - cached - written, price.input],
    [cached, price.cached],
    [written - writtenForHour, price.written],
    // The only provider with this choice asks twice the price of other input.
    [writtenForHour, price.input * 2n],
    [output, price.output],
  ];
  const total = parts.reduce((sum, [tokens, each]) => sum + BigInt(tokens) * each, 0n);
  return (total + TOKENS_PER_PRICE - 1n) / TOKENS_PER_PRICE;
}
