// The parser only recognises a block formula if both "$$" are on their own lines. Otherwise it would read the rest of
// the message as a formula, or show an inline one. So each pair is put on its own lines, within its list item or quote.
import { isLargeFormula } from "./formula-text.ts";

/** Several inline formulas without blanks between them, as in "$a$$b$". */
const SMALL_FORMULAS = "(?<!\\$)\\$[^\\s$](?:[^$\\n]*[^\\s$])?(?:\\$\\$[^\\s$](?:[^$\\n]*[^\\s$])?)+\\$(?!\\$)";
const PIECE = new RegExp(`${SMALL_FORMULAS}|\\\\[\\\\$]|(?<!\\$)\\$\\$(?!\\$)`, "g");
/** Only punctuation may follow a formula that has its line for itself. */
const ENDS_LINE = /^[ \t]*[,.;，。；]?[ \t]*(?:\n|$)/;

export function isolateDisplayFormulas(text: string): string {
  let result = "";
  let done = 0;
  for (const [open, close] of findPairs(text)) {
    const { prefix, start } = readContainer(text, open);
    const marks = new RegExp(`^(?:\\s*>){0,${prefix.split(">").length - 1}}\\s*`);
    const formula = text
      .slice(open + 2, close)
      .split("\n")
      .map((line) => line.replace(marks, "").trimEnd())
      .filter(Boolean);
    let before = text.slice(done, open);
    done = close + 2;
    // Removes bold marks around a block formula, because they would be shown as asterisks.
    if (/\*\*$/.test(before) && text.startsWith("**", done)) {
      before = before.slice(0, -2);
      done += 2;
    }
    const hasLead = text.slice(Math.max(start, open - before.length), open).trim() !== "";
    result += hasLead ? `${before.trimEnd()}\n${prefix}` : before;
    result += ["$$", ...formula, "$$"].join(`\n${prefix}`);

    const lineEnd = text.indexOf("\n", done);
    const rest = text.slice(done, lineEnd < 0 ? text.length : lineEnd);
    done += rest.trim() ? rest.length - rest.trimStart().length : rest.length;
    // Text after the formula begins a new line now, where a dash would start a list.
    if (rest.trim()) result += `\n${prefix}${/^\s*(?:[-+*#](?=\s)|>)/.test(rest) ? "\\" : ""}`;
  }
  return result + text.slice(done);
}

function findPairs(text: string): [open: number, close: number][] {
  if (!text.includes("$$")) return [];
  const tables = findTables(text);
  const pairs: [number, number][] = [];
  let open = -1;
  /** Whether the mark at `open` may belong to one before it on its line, with text between them that is no formula. */
  let isTaken = false;
  for (const { 0: piece, index } of text.matchAll(PIECE)) {
    if (piece !== "$$" || tables.some(([start, end]) => index >= start && index < end)) continue;
    if (open < 0) {
      open = index;
      continue;
    }
    const between = text.slice(open + 2, index);
    const isOneLine = !between.includes("\n");
    const isPair: boolean = isOneLine
      ? isLargeFormula(between) || (beginsLine(text, open) && ENDS_LINE.test(text.slice(index + 2)))
      : beginsLine(text, open) || (!isTaken && canGoOn(between));
    isTaken = !isPair && isOneLine && !isTaken;
    if (isPair) pairs.push([open, index]);
    open = isPair ? -1 : index;
  }
  return pairs;
}

/** Whether a formula that begins after other text may end on a later line. Two prices in a list are none. */
function canGoOn(between: string): boolean {
  if (!between.trim() || /\n\s*\n/.test(between)) return false;
  return isLargeFormula(between) || !/\n[ \t>]*(?:[-*+]|\d{1,9}[.)])\s[^\n]*$/.test(between);
}

function findTables(text: string): [start: number, end: number][] {
  const rules = text.matchAll(/^[^\n]*\|[^\n]*\n[\s>]*\|?[ \t]*:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)*\|?[ \t]*$/gm);
  return Array.from(rules, ({ index }) => {
    const end = text.slice(index).search(/\n[\s>]*(?:\n|$)/);
    return [index, end < 0 ? text.length : index + end];
  });
}

function beginsLine(text: string, index: number): boolean {
  return text.slice(readContainer(text, index).start, index).trim() === "";
}

/**
 * Returns what further lines must begin with to stay in the same list item or quote, and where the line's own text
 * starts.
 */
function readContainer(text: string, index: number): { prefix: string; start: number } {
  const lineStart = text.lastIndexOf("\n", index - 1) + 1;
  const [marks] = /^(?:\s*(?:>|[-*+](?=\s)|\d{1,9}[.)](?=\s)))*\s*/.exec(text.slice(lineStart, index))!;
  return { prefix: marks.replace(/[^\s>]/g, " "), start: lineStart + marks.length };
}
