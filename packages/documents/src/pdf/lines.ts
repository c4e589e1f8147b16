// Puts the pieces of text on a page of a PDF together, as people read them: lines one below another, and the rows of a table
// with a tab between their cells, also where a cell has several lines or none.

import { type FramedCell, findTables, joinLevels, joinUprights, type Rule } from "./cells.ts";
import { toReadable } from "./characters.ts";
import {
  findColumns,
  joinMet,
  joinWords,
  MOST_ROWS_OF_HEAD,
  partFigures,
  putInColumns,
  SAME_PLACE,
} from "./columns.ts";
import { placeLateCells } from "./late-cells.ts";
import {
  type Cell,
  isFigure,
  isMet,
  joinCell,
  type Line,
  leftOf,
  middleOf,
  rightOf,
  type Span,
  type Word,
} from "./span.ts";
import type { TaggedTable } from "./tagged.ts";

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

/** Lines that stand closely below one another: a paragraph, or a cell of a table. */
type Block = Line[];

/** Gaps that separate words, cells and lines, as multiples of the font size. */
const GAP = { same: 0.03, word: 0.15, cell: 1.5, line: 1.85 };
/** Cells are lower than the columns of a paper, which are read one after the other. */
const MOST_LINES_OF_CELL = 12;
/** How many lines must begin at the same place, and how far away, as a multiple of the font size. */
const FEWEST_STARTS = 2;
const FURTHEST_START = 15;
/** What stands before a paragraph of a list isn't a cell. */
const LIST_MARK = /^([(（]?[\p{L}\p{N}]{1,3}[.)）、．]|\d{1,2}(\.\d{1,2})+\.?|[o•·●○■□◆▪➢–\ue000-\uf8ff-])$/u;
/** Such as "E001" or "A-100". */
const CODE = /^[\w-]*\d$/;
const YEAR = /\b(19|20)\d\d\b/;
/** Only maps and drawings have more lines. */
const MOST_FLOORS = 20_000;

/**
 * The pieces come in the order in which the page's program wrote them, which is nearly always the order of reading. The
 * rules are the lines that the page draws, and the tags name the cells of tables.
 */
export function layOutPage(
  pieces: readonly TextPiece[],
  rules: readonly Rule[] = [],
  tags: readonly TaggedTable[] = [],
): string {
  const { tables, texts } = findTables(
    pieces.filter(({ isSlanted }) => !isSlanted),
    rules,
    tags,
  );
  const few = rules.length > MOST_FLOORS ? [] : rules;
  const [floors, uprights] = [joinLevels(few), joinUprights(few)];
  const shown = texts.flatMap((text, index) => [
    layOutTexts(text, floors, uprights),
    ...showFramed(tables[index] ?? []),
  ]);
  // A watermark often says the same many times.
  const slanted = new Set(pieces.flatMap(({ str, isSlanted }) => (isSlanted ? [str] : [])));
  return toReadable([...shown, ...slanted].filter(Boolean).join("\n"));
}

/** Shows a table whose cells are known. */
function showFramed(table: readonly FramedCell[][]): string[] {
  const rows = table.flatMap((row) => {
    const blocks = row.map(({ pieces }) => joinPieces(pieces));
    // Columns of a paper can have lines between them, and drawings have texts at any place.
    if (
      blocks.filter((block) => block.length > MOST_LINES_OF_CELL && isWrapped(block)).length > 1 ||
      blocks.some(isDrawing)
    )
      return row.map(({ box, pieces }) => [{ ...box, text: layOutTexts(pieces), words: [] }]);
    const boxOf = (part: Block) => row[blocks.findIndex((block) => block.includes(part[0]!))]!.box;
    return partRow(blocks).map((parts) => parts.map((part) => ({ ...joinCell(part), ...boxOf(part), words: [] })));
  });
  return putInColumns(rows, joinMet(rows));
}

function layOutTexts(
  pieces: readonly TextPiece[],
  rules: readonly Rule[] = [],
  uprights: readonly Rule[] = [],
): string {
  const rows: Block[][] = [];
  for (const block of joinLines(placeLateCells(partPieces(pieces, uprights).map((line) => addFloor(line, rules))))) {
    const row = rows.at(-1);
    const [first] = row ?? [];
    // There may be a paragraph or a title directly above the first cell, also a wider one.
    const isBelowText = row?.length === 1 && first!.length > 1 && topOf(block) <= first!.at(-2)!.y;
    if (isBelowText && isBeside(first!.slice(-1), block)) {
      rows.splice(-1, 1, [first!.slice(0, -1)], [first!.slice(-1), block]);
    } else if (row && isBeside(row.at(-1)!, block)) {
      row.push(block);
    } else rows.push([block]);
  }
  const shown = findRanges(joinNames(rows.flatMap(partRow))).flatMap(showTable);
  // A first cell may be empty.
  return shown.join("\n").replace(/^\s*\n|\s+$/g, "");
}

function joinPieces(
  pieces: readonly TextPiece[],
  uprights: readonly Rule[] = [],
  isCell: (piece: TextPiece, before: Line) => boolean = () => false,
): Line[] {
  const lines: Line[] = [];
  for (const piece of pieces) {
    const { str, width, transform, figures } = piece;
    if (!str.trim()) continue;
    const [, , slant = 0, height = 0, left = 0, y = 0] = transform;
    const size = Math.hypot(slant, height) || 10;
    const [first, ...others] = figures ?? [{ text: str, left, right: left + width }];
    const last = lines.at(-1);
    const gap = left - (last?.right ?? 0);
    const isBeside = last && Math.abs(y - last.y) < Math.max(size, last.size) * 0.5;
    // What follows exactly or in smaller letters belongs to the same text.
    const isSmaller = size < (last?.size ?? 0) * 0.9;
    const isSameText = Math.abs(gap) < size * (isSmaller ? GAP.word : GAP.same);
    const isSame = isSameText || (last && isSameNumber(first!, last.words.at(-1)!));
    const isNear = isBeside && gap > -size && gap <= size * GAP.cell && !isRuledOff(left, last, uprights);
    if (isNear && (isSame || !isCell(piece, last))) {
      last.text += (gap > size * GAP.word ? " " : "") + str;
      last.right = left + width;
      addWord(last.words, first!, gap > size * GAP.word);
    } else lines.push({ text: str, left, right: left + width, y, size, words: [{ ...first! }] });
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
      top - bottom > before.size * GAP.line,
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

/**
 * A text that begins where others above or below it do is a cell of its own, however close the one before it is. No text
 * between them reaches over that place.
 */
function partPieces(pieces: readonly TextPiece[], uprights: readonly Rule[]): Line[] {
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
    const isNear = (other: number) => Math.abs(other - y) < size * FURTHEST_START;
    const others = [-1, 0, 1]
      .flatMap((step) => starts.get(placeOf(left) + step) ?? [])
      .filter((other) => Math.abs(other - y) > size * 0.5 && isNear(other));
    if (others.length < FEWEST_STARTS || (!isFigure(str) && LIST_MARK.test(text))) return false;
    const isAcross = (word: Word) => word.left < left - SAME_PLACE && word.right > left + SAME_PLACE;
    const across = lines.filter((line) => isNear(line.y) && line.words.some(isAcross));
    const isFree = (other: number) => !across.some((line) => (line.y - y) * (line.y - other) < 0);
    return others.filter(isFree).length >= FEWEST_STARTS;
  });
}

/** Finds the line that ends the text's row. One that is only as wide as the text underlines it. */
function addFloor(line: Line, rules: readonly Rule[]): Line {
  let floor = Number.NEGATIVE_INFINITY;
  for (const { left, right, top } of rules)
    if (top < middleOf(line) && top > floor && left < line.left - SAME_PLACE && right > line.right + SAME_PLACE)
      floor = top;
  return { ...line, floor };
}

function joinLines(lines: readonly Line[]): Block[] {
  const blocks: Block[] = [];
  for (const [index, line] of lines.entries()) {
    const last = blocks.at(-1)?.at(-1);
    if (last && isPartOfCell(lines, index, last)) blocks.at(-1)!.push(line);
    else blocks.push([line]);
  }
  return blocks;
}

/** Words below an amount and small print begin another text, unless the row above them goes on. */
function isPartOfCell(lines: readonly Line[], index: number, above: Line): boolean {
  const line = lines[index]!;
  const isSmall = line.size < above.size && !isNextLine(line, above);
  if (!isNextLine(isSmall ? { ...line, size: above.size } : line, above)) return false;
  const isBelowAmount = isFigure(above.text) && !isFigure(line.text) && line.left < above.left;
  if (!isSmall && !isBelowAmount) return true;
  let end = index + 1;
  while (lines[end] && isNextLine(lines[end]!, lines[end - 1]!)) end++;
  const next = lines[end];
  if (!next || next.left < above.right || (isSmall && !isAmount(next))) return false;
  const [height, space] = [middleOf(next), next.size * 0.5];
  return height > middleOf(isSmall ? line : lines[end - 1]!) + space && height < middleOf(above) + space;
}

const isAmount = ({ text }: Line) => isFigure(text) && !YEAR.test(text);

function isNextLine(line: Line, above: Line): boolean {
  const [small, large] = [Math.min(line.size, above.size), Math.max(line.size, above.size)];
  const drop = (above.y - line.y) / large;
  const isBelow =
    drop >= 0.5 && drop <= GAP.line && isMet(line, above) && middleOf(line) > (above.floor ?? Number.NEGATIVE_INFINITY);
  return isBelow && large < small * 1.15 && isAligned(line, above);
}

/** What follows a table directly, such as a list, isn't a part of its last cell. A paragraph may begin further right. */
function isAligned(line: Line, above: Line): boolean {
  const [left, right] = [line.left - above.left, line.right - above.right];
  return Math.abs(left) < line.size * 2.5 || Math.min(Math.abs(right), Math.abs(left + right) / 2) < line.size;
}

const topOf = (block: Block) => block[0]!.y + block[0]!.size;
const bottomOf = (block: Block) => block.at(-1)!.y;

function isBeside(block: Block, next: Block): boolean {
  if ([block, next].some((column) => column.length > MOST_LINES_OF_CELL && isWrapped(column))) return false;
  const isRight = leftOf(next) >= rightOf(block) - next[0]!.size * 0.5;
  return isRight && topOf(next) > bottomOf(block) && topOf(block) > bottomOf(next);
}

/** Whether the lines were wrapped because there was no more space. */
function isWrapped(block: Block): boolean {
  const width = rightOf(block) - leftOf(block);
  const full = block.slice(0, -1).filter(({ left, right }) => right - left > width * 0.8);
  return width > block[0]!.size * 8 && full.length >= (block.length - 1) * 0.8;
}

/** Whether the texts go up again, as in a chart. */
const isDrawing = (block: Block) => block.some(({ y, size }, index) => index > 0 && y > block[index - 1]!.y + size);

/** Whether texts in the same frame stand beside one another, as in forms. Wide spaces begin at any place. */
function hasColumns(block: Block): boolean {
  const beside = block.filter((line, index) => index > 0 && Math.abs(line.y - block[index - 1]!.y) < line.size * 0.5);
  return beside.some((line, index) =>
    beside.slice(0, index).some(({ left }) => Math.abs(left - line.left) < line.size),
  );
}

/** Some programs write a table column by column: then the lines of one height are its rows. */
function partRow(row: Block[]): Block[][] {
  const [first] = row;
  // Figures below one another are no text that was wrapped.
  const figures = row.find((block) => block.length > 2 && block.every(({ text }) => isFigure(text)));
  const beside = (block: Block, { y, size }: Line) => block.filter((line) => Math.abs(line.y - y) < size * 0.5);
  if (figures || row.some(hasColumns)) {
    const heights = row
      .flat()
      .toSorted((one, other) => other.y - one.y)
      .filter((line, index, all) => index === 0 || beside([all[index - 1]!], line).length === 0);
    return heights.map((line) => row.map((block) => beside(block, line)).filter(({ length }) => length > 0));
  }
  const isAligned = row.every(
    (block) =>
      block.length === first!.length && block.every(({ y, size }, at) => Math.abs(y - first![at]!.y) < size * 0.5),
  );
  if (row.length === 1 || first!.length === 1 || !isAligned || row.every(isWrapped)) return [row];
  return first!.map((_, at) => row.map((block) => [block[at]!]));
}

/** One line of a long name may stand beside the figures of its row, and the others above or below it. */
function joinNames(all: readonly Block[][]): Block[][] {
  const rows = all.flatMap((row) => (row.length > 1 ? [row] : row[0]!.map((line) => [[line]])));
  for (let at = rows.length - 1; at >= 0; at--) {
    const above = findName(rows, at, -1);
    if (above) {
      at -= above.count;
      above.cell.unshift(...rows.splice(at, above.count).flat(2));
    }
    const below = findName(rows, at, 1);
    if (below) below.cell.push(...rows.splice(at + 1, below.count).flat(2));
  }
  return rows;
}

/** Finds a name's lines above or below its row. They are nearer to one another than to the rows around them. */
function findName(rows: readonly Block[][], at: number, step: 1 | -1): { cell: Block; count: number } | undefined {
  const row = rows[at]!;
  const [line] = rows[at + step]?.[0] ?? [];
  const [cell, another] = row.filter((block) => line && isMet(line, block[0]!));
  if (row.length === 1 || !line || !cell || another) return undefined;
  // In a CV, a date stands beside the company, and the texts above and below that are no long name.
  const others = row.filter((block) => block !== cell).flat();
  const isDated = others.some(({ text }) => YEAR.test(text));
  const hasAmount = others.some((other) => other.left > line.left && isAmount(other));
  if (!hasAmount && (step > 0 || isDated)) return undefined;
  const nameIn = (index: number) => rows[index]?.find((block) => isMet(line, block[0]!)) ?? rows[index]?.[0];
  const gapBelow = (index: number) =>
    (nameIn(index)?.at(-1)?.y ?? Number.POSITIVE_INFINITY) - (nameIn(index + 1)?.[0]?.y ?? Number.NEGATIVE_INFINITY);
  const gap = (index: number, side: number) => gapBelow(side < 0 ? index - 1 : index);
  const isInside = (index: number) => {
    if (rows[index + step]?.length !== 1) return false;
    const upper = Math.min(index, index + step);
    const [last, next] = [nameIn(upper)!.at(-1)!, nameIn(upper + 1)![0]!];
    const isTitle = isFigure(last.text) && !isFigure(next.text);
    return !isTitle && isNextLine(next, last) && Math.abs(gap(index, step) - gap(at, step)) < SAME_PLACE;
  };
  let end = at;
  while (isInside(end)) end += step;
  // What stands above the first row is the table's title, and below the last one may be a note, with another table after it.
  // Rows and titles of groups stand equally far apart.
  const isEven = Math.abs(gap(end, step) - gap(at, -step)) < SAME_PLACE;
  const isSingle = (rows[end + step]?.length ?? 1) === 1;
  const isOutside = step < 0 ? isSingle && !isEven : isSingle || !isEven;
  // Other cells may come nearer to the next row than the name does.
  const gapOfRows = (upper: number) =>
    Math.min(...(rows[upper] ?? []).map((block) => block.at(-1)!.y)) -
    Math.max(...(rows[upper + 1] ?? []).map(([first]) => first!.y));
  const first = Math.min(at, end);
  // A line may be drawn above the last row, and take space.
  const isLast = hasAmount && rows[at + 1]?.length !== row.length;
  const around = Math.min(
    gapOfRows(isLast ? first - 2 : first - 1),
    gapOfRows(first - 1),
    gapOfRows(Math.max(at, end)),
  );
  // Letters of another font may stand higher than the rest of their row, and so nearer to the title above.
  const raised = step < 0 ? cell[0]!.y - Math.min(...row.map(([first]) => first!.y)) : 0;
  const isNearer = around >= gap(at, step) + raised + SAME_PLACE;
  return end !== at && !isOutside && isNearer ? { cell, count: Math.abs(end - at) } : undefined;
}

/** Finds the tables, and the texts between them. Below the title of a group, a table goes on in the same columns. */
function findRanges(rows: readonly Block[][]): Block[][][] {
  const found = groupRows(rows);
  const columns = found.map((range) => findColumns(readCells(range)));
  const ranges = groupRows(
    found.flatMap((range, at) =>
      range[0]!.length > 1
        ? range
        : range
            .flat(2)
            .map(
              (line, index, { length }) =>
                partAmounts(line, columns[at - 1]) ??
                partAmounts(line, columns[at + 1], index === length - 1) ?? [[line]],
            ),
    ),
  );
  const joined: Block[][][] = [];
  /** The part of the last table that has the most columns. */
  let widest: Block[][] = [];
  const count = (range: readonly Block[][]) => findColumns(readCells(range)).length;
  for (const range of ranges) {
    const isTable = range[0]!.length > 1;
    const [above, title] = joined.slice(-2);
    const [own, most] = isTable ? [count(range), count(widest)] : [0, 0];
    const isTitle = isTable && title !== undefined && title.length <= MOST_ROWS_OF_HEAD;
    const goesOn = isTitle && isOneTable([...widest, ...range], Math.max(own, most));
    if (goesOn) above!.push(...joined.pop()!, ...range);
    else joined.push(range);
    // The range itself grows with the table.
    if (isTable && (!goesOn || own > most)) widest = [...range];
  }
  return joined;
}

/** Whether the rows fill so many columns. Cells of two tables would fall together in some of them. */
function isOneTable(rows: readonly Block[][], count: number): boolean {
  const table = readCells(rows);
  const columns = findColumns(table);
  const placeOf = (cell: Cell) => columns.findIndex((column) => isMet(column, cell));
  return columns.length === count && table.every((row) => new Set(row.map(placeOf)).size === row.length);
}

/** Puts the rows of each table together, and the lines of each text. */
function groupRows(rows: readonly Block[][]): Block[][][] {
  const ranges: Block[][][] = [];
  for (const row of rows) {
    const last = ranges.at(-1);
    if (last && last[0]!.length > 1 === row.length > 1) last.push(row);
    else ranges.push([row]);
  }
  return ranges;
}

/**
 * A row that looks like a single text, since its amounts nearly touch. Each of them stands in a column of the table. So may
 * the words of its head, which has one for every column. Two could stand so by chance.
 */
function partAmounts(line: Line, columns: readonly Span[] = [], isHead = false): Block[] | undefined {
  // A cell with several lines has no words.
  if (line.words.length < 2) return undefined;
  const first = Math.max(
    line.words.findIndex(({ text }) => isFigure(text)),
    1,
  );
  const cells = [line.words.slice(0, first), ...line.words.slice(first).map((word) => [word])].map(joinWords);
  const places = cells.map((cell) => columns.filter((column) => isMet(column, cell)));
  const isWhole = isHead && cells.length === columns.length && cells.length > 2;
  const isRow =
    (isWhole || cells.slice(1).every(({ text }) => isFigure(text))) &&
    places.every((met, at) => met.length === 1 && met[0] !== places[at - 1]?.[0]);
  return isRow ? cells.map((cell) => [{ ...line, ...cell }]) : undefined;
}

/** The rows of a table without the titles of its groups. */
function readCells(rows: readonly Block[][]): Cell[][] {
  const cells = rows.filter(({ length }) => length > 1).map((row) => row.map(joinCell));
  const all = cells.flat();
  return cells.map((row) => row.flatMap((cell) => partFigures(cell, all)));
}

/** Puts each cell into the column above or below it, so that empty cells don't shift the others. */
function showTable(rows: readonly Block[][]): string[] {
  const table = readCells(rows);
  const lines = putInColumns(table, findColumns(table));
  return rows.flatMap((row) => (row.length > 1 ? lines.shift()! : row[0]!.map(({ text }) => text)));
}
