// Adds blocks to the Markdown parser that it doesn't support. They are rules of the parser instead of replacements in
// the text, so that they never change code.
import type { MarkdownIt, StateBlock } from "markdown-it";

type BlockRule = (state: StateBlock, first: number, end: number, isProbe: boolean) => boolean;

export function readBlocks({ block: { ruler } }: MarkdownIt): void {
  const interrupts = { alt: ["paragraph", "reference", "blockquote", "list"] };
  ruler.before("table", "math_block", unindented(readFormula), interrupts);
  ruler.before("reference", "footnote", unindented(readFootnote), { alt: ["paragraph", "reference"] });
  ruler.before("html_block", "details", unindented(readDetails));
  ruler.before("html_block", "media_line", unindented(readMediaLine));
  ruler.before("heading", "unclean_heading", unindented(readUncleanHeading), interrupts);
}

/** Text that is indented by four or more blanks is code. */
const unindented =
  (rule: BlockRule): BlockRule =>
  (state, first, end, isProbe) =>
    state.sCount[first]! - state.blkIndent < 4 && rule(state, first, end, isProbe);

const lineAt = (state: StateBlock, line: number) =>
  state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line]);

/** False from the first line after the current list item or quote. */
const isInside = (state: StateBlock, line: number, end: number) =>
  line < end && (state.isEmpty(line) || state.sCount[line]! >= state.blkIndent);

const textOf = (state: StateBlock, first: number, next: number) => state.getLines(first, next, state.blkIndent, false);

function pushText(state: StateBlock, type: string, tag: string, text: string, map: [number, number]): void {
  state.push(`${type}_open`, tag, 1).map = map;
  Object.assign(state.push("inline", "", 0), { content: text, children: [] });
  state.push(`${type}_close`, tag, -1);
}

const readFormula: BlockRule = (state, first, end, isProbe) => {
  const line = lineAt(state, first);
  if (!line.startsWith("$$")) return false;
  const rest = line.slice(2);
  const closing = rest.lastIndexOf("$$");
  // If there is text after the formula, it is part of a sentence and not a block.
  if (closing > 0 && rest.slice(closing + 2).trim()) return false;
  if (isProbe) return true;
  let next = first + 1;
  let [latex, after] = [rest.slice(0, closing), ""];
  if (closing <= 0) {
    while (isInside(state, next, end) && !lineAt(state, next).includes("$$")) next++;
    if (isInside(state, next, end)) next++;
    const [inner, ...behind] = textOf(state, first + 1, next).split("$$");
    [latex, after] = [`${rest}\n${inner}`, behind.join("$$").trim()];
  }
  Object.assign(state.push("math_block", "", 0), { content: latex.trim(), map: [first, next] });
  if (after) pushText(state, "paragraph", "p", after, [first, next]);
  state.line = next;
  return true;
};

const FOOTNOTE = /^\[\^[^\s[\]]+\]:/;

/** A footnote consists of its first paragraph and all indented lines after it. */
const readFootnote: BlockRule = (state, first, end, isProbe) => {
  if (!FOOTNOTE.test(lineAt(state, first))) return false;
  if (isProbe) return true;
  const beginnings = state.md.block.ruler.getRules("paragraph");
  let next = first + 1;
  for (let line = next; isInside(state, line, end); line++) {
    if (state.isEmpty(line)) continue;
    const isIndented = state.sCount[line]! - state.blkIndent >= 4;
    if (!isIndented && (line > next || beginnings.some((begins) => begins(state, line, end, true)))) break;
    next = line + 1;
  }
  Object.assign(state.push("footnote", "", 0), { content: textOf(state, first, next).trim(), map: [first, next] });
  state.line = next;
  return true;
};

export interface Details {
  opening: string;
  summary: string;
  /** The content, as Markdown. */
  body: string;
  /** The text after the closing tag, in the same line. */
  rest: string;
}

const DETAILS = /^(<details(?:\s[^>]*)?>)\s*<summary>([\s\S]*?)<\/summary>([\s\S]*)<\/details>(.*)$/i;

const readDetails: BlockRule = (state, first, end) => {
  if (!/^<details[\s>]/i.test(lineAt(state, first))) return false;
  const last = findDetailsEnd(state, first, end);
  const content = last === null ? "" : textOf(state, first, last + 1).trim();
  const [, opening, summary = "", body = "", rest = ""] = DETAILS.exec(content) ?? [];
  if (!opening) return false;
  const meta = { opening, summary: summary.trim(), body: body.trim(), rest } satisfies Details;
  Object.assign(state.push("details", "", 0), { content, meta, map: [first, last! + 1] });
  state.line = last! + 1;
  return true;
};

/** Returns the line with the closing tag, or null. Tags inside of code don't count. */
function findDetailsEnd(state: StateBlock, first: number, end: number): number | null {
  let depth = 0;
  let fence = "";
  for (let line = first; isInside(state, line, end); line++) {
    const text = lineAt(state, line);
    const marks = /^(?:`{3,}(?!.*`)|~{3,})/.exec(text)?.[0] ?? "";
    if (fence || marks) {
      fence = fence ? (marks.startsWith(fence) ? "" : fence) : marks;
      continue;
    }
    for (const [, slash] of text.replace(/(`+).+?\1/g, "").matchAll(/<(\/?)details(?=[\s>])/gi))
      depth += slash ? -1 : 1;
    if (depth <= 0) return line;
  }
  return null;
}

/**
 * For a picture or video on its own line. Otherwise the Markdown below it would be read as a part of the HTML block.
 */
const readMediaLine: BlockRule = (state, first) => {
  const line = lineAt(state, first);
  if (!/^(?:<img\s[^>]*>|<video(?:\s[^>]*)?>.*<\/video>)\s*$/i.test(line)) return false;
  Object.assign(state.push("html_block", "", 0), { content: line, map: [first, first + 1] });
  state.line = first + 1;
  return true;
};

/** Text that was copied from web pages may have invisible characters before its headings. */
const readUncleanHeading: BlockRule = (state, first, _end, isProbe) => {
  const [, marks, text = ""] =
    /^[\u200B\uFEFF\u00A0][\u200B\uFEFF\u00A0 ]*(#{1,6})\s(.*)$/.exec(lineAt(state, first)) ?? [];
  if (!marks || isProbe) return Boolean(marks);
  pushText(state, "heading", `h${marks.length}`, text.replace(/\s#+\s*$/, "").trim(), [first, first + 1]);
  state.line = first + 1;
  return true;
};
