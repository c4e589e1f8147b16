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
  cached: bigint;
  output: bigint;
}

export interface TokenCount {
  /** Includes cached tokens. */
  input: number;
  cached: number;
  output: number;
}

/** Rounded up, so that no used token is free. */
export function chargeFor(tokens: TokenCount, price: Price): bigint {
  const total =
    BigInt(tokens.input - tokens.cached) * price.input +
    BigInt(tokens.cached) * price.cached +
    BigInt(tokens.output) * price.output;
  return (total + TOKENS_PER_PRICE - 1n) / TOKENS_PER_PRICE;
}
