/**
 * What a raised text of a page says beside the text before it: 10<sup>8</sup> is "10^8", but 5<sup>th</sup> is "5th", and a
 * note stays "[1]". Its text is also sent to pages, so it must not use anything outside itself.
 */
export function raisedText(text: string): string {
  return /^(?:[-−–+]?\d[\d.,]*[-−–+]?|[-−–+]|[a-z])$/i.test(text) ? `^${text}` : text;
}
