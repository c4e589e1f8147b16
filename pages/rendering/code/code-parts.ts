// Long code is rendered in parts, so that the browser only has to lay out the visible ones.

export const PART_LINES = 100;

/** Splits code into parts with the same number of lines. Each part ends with its newline. */
export function cutCode(code: string): string[] {
  const parts: string[] = [];
  let start = 0;
  let lines = 0;
  for (let end = code.indexOf("\n") + 1; end > 0; end = code.indexOf("\n", end) + 1) {
    if (++lines % PART_LINES > 0) continue;
    parts.push(code.slice(start, end));
    start = end;
  }
  return start === 0 || start < code.length ? [...parts, code.slice(start)] : parts;
}

/** Longer lines aren't coloured, because each token would be an element of the page, and nobody reads such lines. */
export const LONGEST_COLOURED_LINE = 20_000;
const PIECE = 2000;

/** Splits a very long line, such as that of a minified file, into pieces. Surrogate pairs aren't split. */
export function cutLine(line: string): string[] {
  return line.match(new RegExp(`[^]{1,${PIECE}}(?![\\uDC00-\\uDFFF])`, "g")) ?? [];
}
