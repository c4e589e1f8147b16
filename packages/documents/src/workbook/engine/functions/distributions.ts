// Functions for probabilities, such as those of the normal distribution.
import { ofNumbers, ofValues, type Rules } from "../call.ts";
import { FAULT, type Scalar, toBoolean, toNumber } from "../values.ts";
import { choose } from "./maths.ts";

const density = (z: number) => Math.exp(-(z ** 2) / 2) / Math.sqrt(2 * Math.PI);

/**
 * Returns the probability of a value below `z` in the standard normal distribution. Uses a series near the middle and a
 * continued fraction far from it, which are both exact to 15 digits.
 */
function share(z: number): number {
  if (Math.abs(z) > 38) return z > 0 ? 1 : 0;
  if (Math.abs(z) < 5) {
    let [sum, term] = [z, z];
    for (let factor = 3; Math.abs(term) > Math.abs(sum) * 1e-17; factor += 2) {
      term *= z ** 2 / factor;
      sum += term;
    }
    return 0.5 + sum * density(z);
  }
  let fraction = Math.abs(z);
  for (let step = 60; step > 0; step--) fraction = Math.abs(z) + step / fraction;
  const tail = density(z) / fraction;
  return z > 0 ? 1 - tail : tail;
}

function inverse(wanted: number): number {
  if (!(wanted > 0 && wanted < 1)) return Number.NaN;
  let [low, high] = [-39, 39];
  for (let step = 0; step < 100; step++) {
    const middle = (low + high) / 2;
    if (share(middle) < wanted) low = middle;
    else high = middle;
  }
  return (low + high) / 2;
}

/** Defines a function under its old and its new name, because Excel has renamed the distributions but accepts both. */
const withName = (old: string, name: string, rule: (...values: Scalar[]) => Scalar) =>
  ofValues({ [old]: rule, [name]: rule });

/** Returns the density at `x` or, with `isTotal`, the probability of a value up to `x`. */
function normal(x: number, mean: number, deviation: number, isTotal: boolean): number {
  if (deviation <= 0) throw FAULT.number;
  const z = (x - mean) / deviation;
  return isTotal ? share(z) : density(z) / deviation;
}

/** Returns the probability of `count` successes in so many trials or, with `isTotal`, of at most `count`. */
function binomial(count: number, trials: number, chance: number, isTotal: boolean): number {
  if (count < 0 || count > trials || chance < 0 || chance > 1) throw FAULT.number;
  const from = isTotal ? 0 : Math.trunc(count);
  let sum = 0;
  for (let at = from; at <= count; at++) sum += choose(trials, at) * chance ** at * (1 - chance) ** (trials - at);
  return sum;
}

function poisson(count: number, mean: number, isTotal: boolean): number {
  if (count < 0 || mean < 0) throw FAULT.number;
  let [term, sum] = [Math.exp(-mean), 0];
  for (let at = 0; at <= Math.trunc(count); at++) {
    if (at > 0) term *= mean / at;
    sum += term;
  }
  return isTotal ? sum : term;
}

export const DISTRIBUTIONS: Rules = {
  ...withName("BINOMDIST", "BINOM.DIST", (count, trials, chance, isTotal) =>
    binomial(toNumber(count), toNumber(trials), toNumber(chance), toBoolean(isTotal)),
  ),
  ...withName("POISSON", "POISSON.DIST", (count, mean, isTotal) =>
    poisson(toNumber(count), toNumber(mean), toBoolean(isTotal)),
  ),
  ...withName("EXPONDIST", "EXPON.DIST", (x, rate, isTotal) => {
    const rest = Math.exp(-toNumber(rate) * toNumber(x));
    return toBoolean(isTotal) ? 1 - rest : toNumber(rate) * rest;
  }),
  ...withName("NORMDIST", "NORM.DIST", (x, mean, deviation, isTotal) =>
    normal(toNumber(x), toNumber(mean), toNumber(deviation), toBoolean(isTotal)),
  ),
  ...ofNumbers({
    NORMSDIST: share,
    NORMSINV: inverse,
    "NORM.S.INV": inverse,
    NORMINV: (chance, mean, deviation) => (deviation <= 0 ? FAULT.number : mean + deviation * inverse(chance)),
    "NORM.INV": (chance, mean, deviation) => (deviation <= 0 ? FAULT.number : mean + deviation * inverse(chance)),
    STANDARDIZE: (x, mean, deviation) => (deviation <= 0 ? FAULT.number : (x - mean) / deviation),
    CONFIDENCE: (alpha, deviation, size) => (-inverse(alpha / 2) * deviation) / Math.sqrt(Math.trunc(size)),
    "CONFIDENCE.NORM": (alpha, deviation, size) => (-inverse(alpha / 2) * deviation) / Math.sqrt(Math.trunc(size)),
  }),
  ...ofValues({
    "NORM.S.DIST": (z, isTotal) => (toBoolean(isTotal) ? share(toNumber(z)) : density(toNumber(z))),
  }),
};
