// What can be said about a list of numbers. NaN means that it can't be said.
import { FAULT, tidy } from "./values.ts";

type Numbers = readonly number[];

export const sum = (numbers: Numbers) => numbers.reduce((total, number) => total + number, 0);
export const product = (numbers: Numbers) =>
  numbers.length > 0 ? numbers.reduce((total, number) => total * number, 1) : 0;
/** Lists may be longer than the arguments that a function takes. */
export const largest = (numbers: Numbers) => numbers.reduce((one, other) => Math.max(one, other), numbers[0] ?? 0);
export const smallest = (numbers: Numbers) => numbers.reduce((one, other) => Math.min(one, other), numbers[0] ?? 0);

export function mean(numbers: Numbers): number {
  if (numbers.length === 0) throw FAULT.division;
  return sum(numbers) / numbers.length;
}

/** The sum of the powers of what lies between each number and the average. */
export function fromMean(numbers: Numbers, power: number): number {
  const middle = mean(numbers);
  return sum(numbers.map((number) => (number - middle) ** power));
}

/** `missing` is 1 where the numbers are a sample of more. */
export function variance(numbers: Numbers, missing = 1): number {
  if (numbers.length <= missing) throw FAULT.division;
  return fromMean(numbers, 2) / (numbers.length - missing);
}

export const deviation = (numbers: Numbers, missing = 1) => Math.sqrt(variance(numbers, missing));
export const ascending = (numbers: Numbers) => [...numbers].sort((one, other) => one - other);

/** The number at a place between the first, which is 0, and the last. */
function between(sorted: Numbers, place: number): number {
  const at = Math.floor(tidy(place));
  const low = sorted[at];
  if (low === undefined || place < 0 || place > sorted.length - 1) return Number.NaN;
  return low + (tidy(place) - at) * ((sorted[at + 1] ?? low) - low);
}

export const percentile = (numbers: Numbers, share: number) =>
  between(ascending(numbers), share * (numbers.length - 1));
/** Where neither end is reached. */
export const innerPercentile = (numbers: Numbers, share: number) =>
  between(ascending(numbers), share * (numbers.length + 1) - 1);
export const median = (numbers: Numbers) => percentile(numbers, 0.5);

/** The most frequent number, of several the first one. */
export function mode(numbers: Numbers): number {
  const counts = new Map<number, number>();
  for (const number of numbers) counts.set(number, (counts.get(number) ?? 0) + 1);
  const most = largest([...counts.values()]);
  if (most < 2) throw FAULT.missing;
  return [...counts].find(([, count]) => count === most)![0];
}

export const small = (numbers: Numbers, place: number) => ascending(numbers)[Math.ceil(place) - 1] ?? Number.NaN;
export const large = (numbers: Numbers, place: number) => small(numbers, numbers.length + 1 - Math.ceil(place));
