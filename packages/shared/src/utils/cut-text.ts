/** The beginning of the text, with at most `limit` UTF-16 units. Never ends with half an emoji. */
export function headOf(text: string, limit: number): string {
  return text.length <= limit ? text : text.slice(0, limit).replace(/[\ud800-\udbff]$/, "");
}

/** Cuts a text that is too long, and puts the mark at its end. */
export function cutText(text: string, limit: number, mark = "…"): string {
  return text.length <= limit ? text : headOf(text, limit) + mark;
}
