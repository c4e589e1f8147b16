// "从 $5 涨到 $10" holds two prices and no formula.

/**
 * Whether what stands between single dollar signs is none: with a blank before the second sign, a digit behind it, or
 * code between.
 */
export function isPrice(between: string, next: string): boolean {
  return /`|\s$/.test(between) || /^\d/.test(next);
}
