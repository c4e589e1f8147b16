// Long code is drawn in parts, so that the browser has to look only at those in sight.

export const PART_LINES = 100;

/** Parts of as many lines, each with the newline at its end. Together they are the code. */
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

/** Longer lines have no colours: nobody reads them by these, and each token would cost the page an element. */
export const LONGEST_COLOURED_LINE = 20_000;
const PIECE = 2000;

/** Pieces of a very long line, such as that of a minified file. No character is torn apart. */
export function cutLine(line: string): string[] {
  return line.match(new RegExp(`[^]{1,${PIECE}}(?![\\uDC00-\\uDFFF])`, "g")) ?? [];
}
