/** A Chinese character takes most of a token, a Latin letter a quarter. */
export function estimateTokens(text: string): number {
  const wide = text.length - text.replace(/[^\0-\u02ff]/g, "").length;
  return wide * 0.7 + (text.length - wide) / 4;
}
