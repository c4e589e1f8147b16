/** The beginning of the text, with at most `limit` UTF-16 units. Never ends with half an emoji. */
export function headOf(text: string, limit: number): string {
  return text.length <= limit ? text : text.slice(0, limit).replace(/[\ud800-\udbff]$/, "");
}

/** The end of the text. Never begins with half an emoji. */
export function tailOf(text: string, limit: number): string {
  return text.length <= limit ? text : text.slice(text.length - limit).replace(/^[\udc00-\udfff]/, "");
}

/** Cuts a text that is too long, and puts the mark at its end. */
export function cutText(text: string, limit: number, mark = "…"): string {
  return text.length <= limit ? text : headOf(text, limit) + mark;
}
