// What stands between two values in a formula.
import { compare, FAULT, isEqual, type Scalar, toNumber, toText } from "./values.ts";

export const OPERATORS: Record<string, (one: Scalar, other: Scalar) => Scalar> = {
  "+": (one, other) => add(toNumber(one), toNumber(other)),
  "-": (one, other) => add(toNumber(one), -toNumber(other)),
  "*": (one, other) => toNumber(one) * toNumber(other),
  "/": (one, other) => {
    const [dividend, divisor] = [toNumber(one), toNumber(other)];
    return divisor === 0 ? FAULT.division : dividend / divisor;
  },
  "^": (one, other) => power(toNumber(one), toNumber(other)),
  "&": (one, other) => toText(one) + toText(other),
  "=": isEqual,
  "<>": (one, other) => !isEqual(one, other),
  "<": (one, other) => compare(one, other) < 0,
  ">": (one, other) => compare(one, other) > 0,
  "<=": (one, other) => compare(one, other) <= 0,
  ">=": (one, other) => compare(one, other) >= 0,
};

export function power(base: number, exponent: number): Scalar {
  if (base === 0 && exponent === 0) return FAULT.number;
  return base === 0 && exponent < 0 ? FAULT.division : base ** exponent;
}

/** What only calculating has left over is nothing: 0.3-0.2-0.1 is 0. */
function add(one: number, other: number): number {
  const sum = one + other;
  return Math.abs(sum) < Math.abs(one) * 1e-15 ? 0 : sum;
}
