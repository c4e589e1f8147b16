// Neither the parser nor the browser can take a line of hundreds of thousands of characters at once. It is broken into
// lines of the same paragraph, which can be drawn by themselves (see "markdown-sections").
import { findCode } from "./markdown-blocks.ts";

/** In characters. */
const LONGEST = 16_000;
/** As long as a section at the least. */
const PIECE = 8000;
/** Behind a full-width mark, or in place of a blank. In a list of data, a comma will do. */
const GAP = /[。！？；，、](?=[\p{L}\p{N}])|(?<=[^\s]) (?=[\p{L}\p{N}])|,(?=["{[])/gu;

export function breakLongLines(text: string): string {
  if (!text.split("\n").some(({ length }) => length > LONGEST)) return text;
  let result = "";
  let done = 0;
  for (let code = findCode(text, 0); code; code = findCode(text, done)) {
    result += breakLines(text.slice(done, code.start)) + code.text;
    done = code.start + code.text.length;
  }
  return result + breakLines(text.slice(done));
}

function breakLines(text: string): string {
  return text
    .split("\n")
    .map((line) => (line.length > LONGEST && /^[^\s|>]/.test(line) ? breakLine(line) : line))
    .join("\n");
}

function breakLine(line: string): string {
  let result = "";
  let done = 0;
  while (line.length - done > PIECE) {
    GAP.lastIndex = done + PIECE;
    const gap = GAP.exec(line);
    if (!gap) break;
    result += `${line.slice(done, GAP.lastIndex).trimEnd()}\n`;
    done = GAP.lastIndex;
  }
  return result + line.slice(done);
}
