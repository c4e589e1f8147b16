// Cuts a long text into sections that can be read and drawn by themselves, without a look at what they hold: a page that shows it
// begins with those in sight.
import { findCode, hasReferences, ODD_LINE_ENDS } from "./markdown-blocks.ts";

/** In characters, at the least. */
const SECTION = 8000;
/** A text of fewer sections is drawn at once. */
const FEWEST = 3;

/** Behind an empty line, text that is neither indented nor an item ends every list and quote. */
const NEW_START = /\n[ \t]*\n(?=[^\s>])(?!(?:[-+*]|\d{1,9}[.)])?(?:\s|$)|\d{1,9}$)/g;
/** HTML that may go on behind an empty line. */
const OPEN_HTML = /^ {0,3}<(?:pre|script|style|textarea|\?|!)(?!.*(?:<\/(?:pre|script|style|textarea)>|-->|\?>))/im;
const FORMULA_MARK = /^[ \t>]*\$\$[^$\n]*$/gm;
/** Code that `findCode` doesn't see. */
const INDENTED_CODE_MARK = /^ {1,3}(?:`{3}|~{3})/gm;

/** Together they are the text, but for the empty lines in between. A text that goes on keeps all but its last section. */
export function cutSections(text: string): readonly string[] {
  if (text.length < FEWEST * SECTION || ODD_LINE_ENDS.test(text) || hasReferences(text)) return [text];
  const sections: string[] = [];
  let start = 0;
  let code = findCode(text, 0);
  NEW_START.lastIndex = SECTION;
  for (let found = NEW_START.exec(text); found; found = NEW_START.exec(text)) {
    while (code && code.start + code.text.length <= found.index) {
      code = findCode(text, code.start + code.text.length);
    }
    if (code && code.start < found.index) {
      NEW_START.lastIndex = code.start + code.text.length;
      continue;
    }
    const section = text.slice(start, found.index);
    if (OPEN_HTML.test(section) || hasOpenMark(section, INDENTED_CODE_MARK)) break;
    if (hasOpenMark(section, FORMULA_MARK)) continue;
    sections.push(section);
    start = NEW_START.lastIndex;
    NEW_START.lastIndex += SECTION;
  }
  return [...sections, text.slice(start)];
}

function hasOpenMark(section: string, mark: RegExp): boolean {
  return (section.match(mark)?.length ?? 0) % 2 > 0;
}
