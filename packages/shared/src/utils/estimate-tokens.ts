/** A Chinese character takes most of a token, a Latin letter a quarter. */
export function estimateTokens(text: string): number {
  const wide = text.length - text.replace(/[^\0-\u02ff]/g, "").length;
  return wide * 0.7 + (text.length - wide) / 4;
}

/** Some models take each digit for a token, so that a table of measurements is four times as long for them. */
export function estimateMostTokens(text: string): number {
  return estimateTokens(text) + 0.75 * (text.length - text.replace(/\d/g, "").length);
}
