// Where texts stand on a page of a PDF.

/** Sizes and distances are in the page's units; `y` grows upwards. */
export interface Line extends Cell {
  y: number;
  size: number;
  /** The nearest line that is drawn below the text. What stands under it belongs to another row. */
  floor?: number;
}

export interface Cell extends Span {
  text: string;
  /** The words of the text. Empty if it has several lines. */
  words: Word[];
}

export interface Word extends Span {
  text: string;
  /** Whether it was written as one text with the word before it. */
  isInside?: boolean;
}

export interface Span {
  left: number;
  right: number;
}

export const isMet = (one: Span, other: Span) => one.left < other.right && other.left < one.right;
/** Dots alone lead the eye to a number. Behind it may be a raised one. */
export const isFigure = (text: string) => /^(?!\.+$)[\d⁰¹²³⁴-⁹⁺⁻.,%¥￥$€()*-]+( [\d⁰¹²³⁴-⁹.,%()]+)*$/.test(text);
export const YEAR = /\b(19|20)\d\d\b/;
export const isAmount = ({ text }: Line) => isFigure(text) && !YEAR.test(text);
export const leftOf = (lines: readonly Span[]) => Math.min(...lines.map(({ left }) => left));
export const rightOf = (lines: readonly Span[]) => Math.max(...lines.map(({ right }) => right));

/** The height at which a line or a side of its cell is told from those above and below. */
export const middleOf = ({ y, size }: { y: number; size: number }) => y + size * 0.3;

/** Joins the lines of a cell into one, which is at the place of the first. */
export function joinCell(lines: readonly Line[]): Line {
  return {
    ...lines[0]!,
    text: lines.reduce((text, line) => connect(text, line.text), ""),
    left: leftOf(lines),
    right: rightOf(lines),
    words: lines.length === 1 ? lines[0]!.words : [],
  };
}

const CHINESE = /[\p{Script=Han}\u3000-\u303f\uff00-\uffef]/u;

const BROKEN = /[\p{L}\p{N}]-$/u;

/** Joins two lines of a cell. No space is added between Chinese characters, nor within a date or code like "CY-1001". */
function connect(text: string, next: string): string {
  const isInside = CHINESE.test(text.at(-1) ?? "") && CHINESE.test(next[0] ?? "");
  return text + (text && !isInside && !BROKEN.test(text) ? " " : "") + next;
}
