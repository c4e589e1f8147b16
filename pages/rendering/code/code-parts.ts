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
