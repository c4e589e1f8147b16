/**
 * Returns the paragraphs of a new text for a cell that had the `old` ones. `read` shows them in one line with " / " between them,
 * and an agent writes them so, or line by line. What stands in one paragraph, such as "中 / 英", stays in one.
 */
export function splitShown(text: string, old: readonly string[]): string[] {
  if (old.length < 2) return [text];
  const end = text.includes("\n") ? /\n/g : /\n| \/ /g;
  const lines = text.split(end);
  const inner = old.map((paragraph) => Array.from(paragraph.trim().matchAll(end), ([sign]) => sign));
  const isAlike = lines.length === old.length + inner.flat().length;
  return isAlike
    ? inner.map((signs) => signs.reduce((all, sign) => all + sign + lines.shift(), lines.shift()!))
    : lines;
}
