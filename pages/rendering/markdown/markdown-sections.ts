// Cuts a long text into sections that can be read and drawn by themselves, without a look at what they hold: a page
// that shows it begins with those in sight.
import { findCode, hasFarReferences, ODD_LINE_ENDS } from "./markdown-blocks.ts";

/** In characters, at the least. */
const SECTION = 8000;
/** A text of fewer sections is cut between its blocks only. */
const FEWEST = 3;

/**
 * Behind an empty line, text that is neither indented nor an item ends every list and quote. Items are looked at more
 * closely.
 */
const BREAK =
  /\n(?:[ \t]*\n(?=[^\s>])(?!(?:[-+*]|\d{1,9}[.)])?(?:\s|$)|\d{1,9}$)|(?=(?:(?:[-+*]|\d{1,9}[.)]) )?[^\s>]))/g;
/** A line of a paragraph, whatever stands around it. */
const PLAIN_LINE = /^(?!\d{1,9}(?:[.)]|$)|\[\^)[\p{L}\p{N}[({"'“《][^|\n]*$/u;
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

/**
 * Together they are the text, but for the empty lines in between. A text that goes on keeps all but its last section.
 */
export function cutSections(text: string): readonly Section[] {
  if (text.length < SECTION || ODD_LINE_ENDS.test(text) || hasFarReferences(text)) return [{ text, goesOn: false }];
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
    const place = found[0] === "\n" ? findPlace(text, found.index, start) : "new";
    if (!place || (place === "within" && text.length < FEWEST * SECTION)) continue;
    const section = text.slice(start, found.index);
    if (OPEN_HTML.test(section) || hasOpenMark(section, INDENTED_CODE_MARK)) break;
    if (hasOpenMark(section, FORMULA_MARK)) continue;
    sections.push({ text: section, goesOn });
    start = BREAK.lastIndex;
    goesOn = place === "within";
    BREAK.lastIndex += SECTION;
  }
  return [...sections, { text: text.slice(start), goesOn }];
}

function hasOpenMark(section: string, mark: RegExp): boolean {
  return (section.match(mark)?.length ?? 0) % 2 > 0;
}

/**
 * Whether the line behind this newline begins a new block, or goes on within one: after a line of a paragraph, or as a
 * further item of a list. The numbers of a list that is cut begin with that of its first item. Undefined for all else.
 */
function findPlace(text: string, newline: number, sectionStart: number): "new" | "within" | undefined {
  const nextEnd = text.indexOf("\n", newline + 1);
  const lineBefore = text.slice(text.lastIndexOf("\n", newline - 1) + 1, newline);
  if (PLAIN_LINE.test(lineBefore) && nextEnd > 0 && PLAIN_LINE.test(text.slice(newline + 1, nextEnd))) return "within";
  const next = ITEM.exec(text.slice(newline + 1, newline + 20));
  let above = next && findItemAbove(text, newline);
  if (!next || !above) return undefined;
  // What isn't indented as far as the item's text has ended the list, and this item begins another one.
  if (above.outside) return above.isApart || ITEM.test(above.outside.trimStart()) ? "new" : undefined;
  if (next[0].at(-2) !== above.item[0].at(-2)) return undefined;
  if (next[1] === undefined) return "within";
  if (Number(next[1]) !== Number(above.item[1]) + 1) return undefined;
  // Within a paragraph, only the number 1 begins a list.
  while (above && above.item[1] !== "1" && !above.isApart && above.start > sectionStart) {
    const start: number = above.start;
    if (!text.slice(text.lastIndexOf("\n", start - 2) + 1, start).trim()) break;
    above = findItemAbove(text, start - 1);
  }
  return above ? "within" : undefined;
}

interface ItemAbove {
  item: RegExpExecArray;
  start: number;
  /** An empty line stands between, so that the next item is no line of a paragraph. */
  isApart: boolean;
  /** The line between that is indented least, if that is less than the item's own text. */
  outside?: string;
}

/** The nearest list item at or above the line that ends at `end`, if all lines between them are indented. */
function findItemAbove(text: string, end: number): ItemAbove | undefined {
  let isApart = false;
  let [indent, outermost] = [Number.POSITIVE_INFINITY, ""];
  for (let lineEnd = end; lineEnd >= 0; ) {
    const start = text.lastIndexOf("\n", lineEnd - 1) + 1;
    const line = text.slice(start, lineEnd);
    const ownIndent = line.search(/\S/);
    if (ownIndent === 0) {
      const item = ITEM.exec(line);
      return item ? { item, start, isApart, ...(indent < item[0].length && { outside: outermost }) } : undefined;
    }
    if (ownIndent < 0) isApart = true;
    else if (ownIndent < indent) [indent, outermost] = [ownIndent, line];
    lineEnd = start - 1;
  }
  return undefined;
}
