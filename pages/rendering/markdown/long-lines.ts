// A line with hundreds of thousands of characters would block the parser and the browser. It is split into several
// lines of the same paragraph, which can be rendered separately (see "markdown-sections").
import { findCode } from "./markdown-blocks.ts";

/** The longest allowed line, in characters. */
const LONGEST = 16_000;
/** At least as long as a section. */
const PIECE = 8000;
/** Places to split a line: after a full-width punctuation mark, at a blank, or after a comma in a list of data. */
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
