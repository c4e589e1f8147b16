// Puts the pieces of text on a page of a PDF together to lines. Programs write a line as one piece, word by word or even
// letter by letter, and the cells of a row often nearly touch.
import { toSmallSigns } from "../word/signs.ts";
import type { Rule } from "./cells.ts";
import { COLUMN, GAP, NEXT_LINE, RAISED, SAME_LINE, SAME_PLACE, SMALLER } from "./limits.ts";
import { isFigure, type Line, middleOf, type Word } from "./span.ts";

export interface TextPiece {
  str: string;
  /** Where its numbers stand, if it consists of several: they may belong to different columns. */
  figures?: readonly Word[] | undefined;
  /** Tells its place in the document's structure. */
  mark?: number | undefined;
  width: number;
  /** The last four: the letters' slant and size, and where they begin. */
  transform: number[];
  /** Such texts, as of a watermark, lie across others. */
  isSlanted?: boolean;
}

/** What stands before a paragraph of a list isn't a cell. */
const LIST_MARK = /^([(（]?[\p{L}\p{N}]{1,3}[.)）、．]|\d{1,2}(\.\d{1,2})+\.?|[o•·●○■□◆▪➢–\ue000-\uf8ff-])$/u;
/** Such as "E001" or "A-100". */
const CODE = /^[\w-]*\d$/;

/**
 * A text that begins where others above or below it do is a cell of its own, however close the one before it is. No text
 * between them reaches over that place.
 */
export function piecesToLines(pieces: readonly TextPiece[], uprights: readonly Rule[]): Line[] {
  const placeOf = (left: number) => Math.round(left / SAME_PLACE);
  const starts = new Map<number, number[]>();
  const before = new Set<string>();
  const lines = joinPieces(pieces, uprights);
  for (const { words, y } of lines) {
    const [first, second] = words;
    // Numbers stand at the right of their cells, and codes fill theirs. What follows the same word always begins there.
    const isCode = CODE.test(first!.text) && !before.has(first!.text);
    before.add(first!.text);
    for (const { left } of second && (isFigure(first!.text) || isCode) ? [first!, second] : [first!])
      starts.set(placeOf(left), [...(starts.get(placeOf(left)) ?? []), y]);
  }
  return joinPieces(pieces, uprights, ({ str, transform }, { text, y, size }) => {
    const left = transform[4]!;
    const isNear = (other: number) => Math.abs(other - y) < size * COLUMN.furthest;
    const others = [-1, 0, 1]
      .flatMap((step) => starts.get(placeOf(left) + step) ?? [])
      .filter((other) => Math.abs(other - y) > size * SAME_LINE && isNear(other));
    if (others.length < COLUMN.fewest || (!isFigure(str) && LIST_MARK.test(text))) return false;
    const isAcross = (word: Word) => word.left < left - SAME_PLACE && word.right > left + SAME_PLACE;
    const across = lines.filter((line) => isNear(line.y) && line.words.some(isAcross));
    const isFree = (other: number) => !across.some((line) => (line.y - y) * (line.y - other) < 0);
    return others.filter(isFree).length >= COLUMN.fewest;
  });
}

/** Puts together what stands in one line, up to the gap before another cell. */
export function joinPieces(
  pieces: readonly TextPiece[],
  uprights: readonly Rule[] = [],
  isCell: (piece: TextPiece, before: Line) => boolean = () => false,
): Line[] {
  const lines: Line[] = [];
  /** What a power stands at. The text after a large brace or number mark isn't one. */
  let base = { y: 0, size: 0 };
  for (const piece of pieces) {
    const { str, width, transform, figures } = piece;
    if (!str.trim()) continue;
    const [, , slant = 0, height = 0, left = 0, y = 0] = transform;
    const size = Math.hypot(slant, height) || 10;
    const [first, ...others] = figures ?? [{ text: str, left, right: left + width }];
    const last = lines.at(-1);
    const gap = left - (last?.right ?? 0);
    const isBeside = last && Math.abs(y - last.y) < Math.max(size, last.size) * SAME_LINE;
    // What follows exactly or in smaller letters belongs to the same text.
    const isSmaller = size < (last?.size ?? 0) * SMALLER;
    const isSameText = Math.abs(gap) < size * (isSmaller ? GAP.word : GAP.letter);
    const isSame = isSameText || (last && isSameNumber(first!, last.words.at(-1)!));
    const isNear = isBeside && gap > -size && gap <= size * GAP.cell && !isRuledOff(left, last, uprights);
    if (isNear && (isSame || !isCell(piece, last))) {
      const isApart = gap > size * GAP.word;
      const isSmall = !isApart && size < base.size * SMALLER;
      const isRaised = isSmall && y - base.y > base.size * RAISED;
      const show = (text: string) => (isRaised ? toSmallSigns(text, "superscript") : text);
      // Below it stands an index.
      if (!isSmall || (y >= base.y && show(str) === str)) base = { y, size };
      last.text += (isApart ? " " : "") + show(str);
      last.right = left + width;
      addWord(last.words, { ...first!, text: show(first!.text) }, isApart);
    } else {
      lines.push({ text: str, left, right: left + width, y, size, words: [{ ...first! }] });
      base = { y, size };
    }
    for (const word of others) addWord(lines.at(-1)!.words, { ...word, isInside: true });
  }
  return lines;
}

/** Whether the side of a column is drawn before a text. One that is only as high as a line frames a few words of it. */
const isRuledOff = (start: number, before: Line, uprights: readonly Rule[]) =>
  uprights.some(
    ({ left, right, bottom, top }) =>
      left > before.right - SAME_PLACE &&
      right < start + SAME_PLACE &&
      bottom < middleOf(before) &&
      top > middleOf(before) &&
      top - bottom > before.size * NEXT_LINE,
  );

function addWord(words: Word[], word: Word, isApart = true): void {
  const last = words.at(-1)!;
  if (isApart && !isSameNumber(word, last)) words.push({ ...word });
  else Object.assign(last, { text: last.text + (isApart ? " " : "") + word.text, right: word.right });
}

/** Numbers may contain spaces as narrow as a digit, as "15 455" and "63 (18.5%)" do. */
const isSameNumber = ({ text, left, right }: Word, before: Word) =>
  left - before.right <= (right - left) / text.length &&
  ((/^\d{3}([.,]\d+)?$/.test(text) && /^\d{1,3}( \d{3})*$/.test(before.text)) ||
    (/^\(.*%\)$/.test(text) && /\d$/.test(before.text)));

/** Finds the line that ends the text's row. One that is only as wide as the text underlines it. */
export function addFloor(line: Line, rules: readonly Rule[]): Line {
  let floor = Number.NEGATIVE_INFINITY;
  for (const { left, right, top } of rules)
    if (top < middleOf(line) && top > floor && left < line.left - SAME_PLACE && right > line.right + SAME_PLACE)
      floor = top;
  return { ...line, floor };
}
