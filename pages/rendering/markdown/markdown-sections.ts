// Cuts a long text into sections that can be read and drawn by themselves, without a look at what they hold: a page that shows it
// begins with those in sight.
import { findCode, hasReferences, ODD_LINE_ENDS } from "./markdown-blocks.ts";

/** In characters, at the least. */
const SECTION = 8000;
/** A text of fewer sections is drawn at once. */
const FEWEST = 3;

/** Behind an empty line, text that is neither indented nor an item ends every list and quote. Items are looked at more closely. */
const BREAK =
  /\n(?:[ \t]*\n(?=[^\s>])(?!(?:[-+*]|\d{1,9}[.)])?(?:\s|$)|\d{1,9}$)|(?=(?:(?:[-+*]|\d{1,9}[.)]) )?[^\s>]))/g;
/** A line of a paragraph, whatever stands around it. */
const PLAIN_LINE = /^(?!\d{1,9}(?:[.)]|$))[\p{L}\p{N}[(“《][^|\n]*$/u;
const ITEM = /^(?:[-+*]|(\d{1,9})[.)]) (?=\S)/;
/** HTML that may go on behind an empty line. */
const OPEN_HTML = /^ {0,3}<(?:pre|script|style|textarea|\?|!)(?!.*(?:<\/(?:pre|script|style|textarea)>|-->|\?>))/im;
const FORMULA_MARK = /^[ \t>]*\$\$[^$\n]*$/gm;
/** Code that `findCode` doesn't see. */
const INDENTED_CODE_MARK = /^ {1,3}(?:`{3}|~{3})/gm;

export interface Section {
  text: string;
  /** It begins with the rest of a list or paragraph. */
  goesOn: boolean;
}

/** Together they are the text, but for the empty lines in between. A text that goes on keeps all but its last section. */
export function cutSections(text: string): readonly Section[] {
  if (text.length < FEWEST * SECTION || ODD_LINE_ENDS.test(text) || hasReferences(text))
    return [{ text, goesOn: false }];
  const sections: Section[] = [];
  let start = 0;
  let goesOn = false;
  let code = findCode(text, 0);
  BREAK.lastIndex = SECTION;
  for (let found = BREAK.exec(text); found; found = BREAK.exec(text)) {
    while (code && code.start + code.text.length <= found.index) {
      code = findCode(text, code.start + code.text.length);
    }
    if (code && code.start < found.index) {
      BREAK.lastIndex = code.start + code.text.length;
      continue;
    }
    if (found[0] === "\n" && !isWithinBlock(text, found.index)) continue;
    const section = text.slice(start, found.index);
    if (OPEN_HTML.test(section) || hasOpenMark(section, INDENTED_CODE_MARK)) break;
    if (hasOpenMark(section, FORMULA_MARK)) continue;
    sections.push({ text: section, goesOn });
    start = BREAK.lastIndex;
    goesOn = found[0] === "\n";
    BREAK.lastIndex += SECTION;
  }
  return [...sections, { text: text.slice(start), goesOn }];
}

function hasOpenMark(section: string, mark: RegExp): boolean {
  return (section.match(mark)?.length ?? 0) % 2 > 0;
}

/**
 * Whether this newline stands between two lines of a paragraph, or two items, each on one line. The numbers of the second list begin
 * with that of its first item.
 */
function isWithinBlock(text: string, newline: number): boolean {
  const lineBefore = (end: number) => text.slice(text.lastIndexOf("\n", end - 1) + 1, end);
  const afterNext = text.indexOf("\n", newline + 1);
  if (afterNext > 0 && [lineBefore(newline), lineBefore(afterNext)].every((line) => PLAIN_LINE.test(line))) return true;
  const next = ITEM.exec(text.slice(newline + 1, newline + 20));
  let line = lineBefore(newline);
  let item = ITEM.exec(line);
  if (!item || !next || item[0].at(-2) !== next[0].at(-2)) return false;
  if (next[1] === undefined) return true;
  if (Number(next[1]) !== Number(item[1]) + 1) return false;
  // Within a paragraph, only the number 1 begins a list.
  let start = newline;
  while (item && item[1] !== "1") {
    start -= line.length + 1;
    if (start < 0) return true;
    line = lineBefore(start);
    item = ITEM.exec(line);
  }
  return item !== null || !line.trim();
}
