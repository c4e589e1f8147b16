// Splits a long text into sections without parsing it. Each section can be parsed and rendered separately, so that a
// page can begin with the visible ones.
import { findCode, hasFarReferences, ODD_LINE_ENDS } from "./markdown-blocks.ts";

/** The minimum length of a section, in characters. */
const SECTION = 8000;
/** If the text is shorter than this number of sections, it is only split between blocks. */
const FEWEST = 3;

/**
 * After an empty line, a line that is neither indented nor a list item ends all lists and quotes. List items are
 * checked by `findPlace`.
 */
const BREAK =
  /\n(?:[ \t]*\n(?=[^\s>])(?!(?:[-+*]|\d{1,9}[.)])?(?:\s|$)|\d{1,9}$)|(?=(?:(?:[-+*]|\d{1,9}[.)]) )?[^\s>]))/g;
/** A line that can only belong to a paragraph. */
const PLAIN_LINE = /^(?!\d{1,9}(?:[.)]|$)|\[\^)[\p{L}\p{N}[({"'“《][^|\n]*$/u;
const ITEM = /^(?:[-+*]|(\d{1,9})[.)]) (?=\S)/;
/** HTML that may continue after an empty line. */
const OPEN_HTML = /^ {0,3}<(?:pre|script|style|textarea|\?|!)(?!.*(?:<\/(?:pre|script|style|textarea)>|-->|\?>))/im;
const FORMULA_MARK = /^[ \t>]*\$\$[^$\n]*$/gm;
/** Indented code fences, which `findCode` doesn't find. */
const INDENTED_CODE_MARK = /^ {1,3}(?:`{3}|~{3})/gm;

export interface Section {
  text: string;
  /** Whether the section begins in the middle of a list or paragraph. */
  goesOn: boolean;
}

/**
 * The sections contain the whole text except for the empty lines between them. If a text grows, only its last section
 * changes.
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
 * Whether the text can be split at this newline: "new" if a new block begins there, "within" if it is between two lines
 * of a paragraph or two items of a list. Numbered lists are only split if all their numbers are consecutive, because
 * each part starts with the number of its first item.
 */
function findPlace(text: string, newline: number, sectionStart: number): "new" | "within" | undefined {
  const nextEnd = text.indexOf("\n", newline + 1);
  const lineBefore = text.slice(text.lastIndexOf("\n", newline - 1) + 1, newline);
  if (PLAIN_LINE.test(lineBefore) && nextEnd > 0 && PLAIN_LINE.test(text.slice(newline + 1, nextEnd))) return "within";
  const next = ITEM.exec(text.slice(newline + 1, newline + 20));
  let above = next && findItemAbove(text, newline);
  if (!next || !above) return undefined;
  // A line between the items is indented less than the first one's text. So that list has ended, and this item begins a
  // new one.
  if (above.outside) return above.isApart || ITEM.test(above.outside.trimStart()) ? "new" : undefined;
  if (next[0].at(-2) !== above.item[0].at(-2)) return undefined;
  if (next[1] === undefined) return "within";
  if (Number(next[1]) !== Number(above.item[1]) + 1) return undefined;
  // A numbered list can only interrupt a paragraph if it begins with 1.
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
  /** Whether there is an empty line between the two items. If not, the next one may be a line of a paragraph. */
  isApart: boolean;
  /** The least indented line between the two items, if it isn't part of the first one. */
  outside?: string;
}

/** Returns the nearest list item at or above the line that ends at `end`, if all lines after it are indented. */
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
