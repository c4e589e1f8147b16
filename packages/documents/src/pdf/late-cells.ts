// Some programs, such as LibreOffice Calc, write a table in two passes: first the cells with short texts, row by row,
// and then those whose text has several lines or mixed scripts. If no lines or names tell where these late cells belong,
// their rows are found here. Otherwise, they would come after the table.
import { NEXT_LINE, SAME_LINE } from "./limits.ts";
import { isFigure, isMet, joinCell, type Line, leftOf, middleOf, rightOf, type Span } from "./span.ts";

interface Row {
  y: number;
  cells: Line[];
}

/** So many rows further up, a row may go on after the text of a joined cell. */
const MOST_JOINED = 4;
/** If more of the late lines than this have no row, the page doesn't contain such a table. */
const MOST_FAULTS = 0.3;
const FEW = 3;
const MOST_LINES = 60;
/** As a part of the page's text. */
const NARROWEST_COLUMN = 0.25;

/** Puts each late cell into its row. Other pages stay as they are: columns of papers are read one after the other. */
export const placeLateCells = (lines: readonly Line[]): Line[] => placeByHeight(placeByRules(lines));

/** Where lines are drawn between the rows, a late cell stands between the same ones as the rest of its row. */
function placeByRules(lines: readonly Line[]): Line[] {
  const late = new Set<Line>();
  let lowest = Number.POSITIVE_INFINITY;
  for (const line of lines) {
    if (lowest < (line.floor ?? Number.NEGATIVE_INFINITY)) late.add(line);
    lowest = Math.min(lowest, line.y);
  }
  const early = Map.groupBy(
    lines.filter((line) => !late.has(line)),
    ({ floor }) => floor,
  );
  // An address above the table's head also stands above the line below that, but beside none of its texts.
  const apart = new Set(
    toTexts(lines.filter((line) => late.has(line)))
      .filter((text) => !early.get(text[0]!.floor)?.some((line) => isWithin(line, text)))
      .flat(),
  );
  const rows = Map.groupBy(
    lines.filter((line) => !apart.has(line)),
    ({ floor }) => floor,
  );
  for (const [floor, row] of rows) {
    const count = row.filter((line) => late.has(line)).length;
    const cells = count > 0 && count < row.length && !hasBlank(row) ? toCells(row) : [];
    const isRow = cells.length > 1 && cells.every((cell) => cell.filter(({ text }) => isFigure(text)).length < 2);
    if (isRow) rows.set(floor, cells.flat());
    else rows.delete(floor);
  }
  return lines.flatMap((line) => {
    const row = apart.has(line) ? undefined : rows.get(line.floor);
    return row ? row.splice(0) : [line];
  });
}

/** Puts the lines that follow one another closely together. */
function toTexts(lines: readonly Line[]): Line[][] {
  const texts: Line[][] = [];
  for (const line of lines) {
    const last = texts.at(-1);
    if (last && isBelow(line, last.at(-1)!)) last.push(line);
    else texts.push([line]);
  }
  return texts;
}

/** Whether a line stands at the height of a text that may be higher. */
const isWithin = ({ y }: Line, text: readonly Line[]) => {
  const space = text[0]!.size * SAME_LINE;
  return y < text[0]!.y + space && y > text.at(-1)!.y - space;
};

/** Whether blank space lies between the lines, as between an address and the head of the table below it. */
function hasBlank(row: readonly Line[]): boolean {
  const sorted = row.toSorted((one, other) => other.y - one.y);
  return sorted.some(({ y, size }, index) => index > 0 && sorted[index - 1]!.y - y > size * NEXT_LINE);
}

function toCells(row: readonly Line[]): Line[][] {
  const cells: Line[][] = [];
  for (const line of row) {
    const met = cells.filter((cell) => cell.some((other) => isMet(other, line)));
    for (const cell of met) cells.splice(cells.indexOf(cell), 1);
    cells.push([...met.flat(), line]);
  }
  return cells.sort((one, other) => leftOf(one) - leftOf(other));
}

function placeByHeight(lines: readonly Line[]): Line[] {
  const { begin, end, rows } = findRows(lines);
  const late = lines.slice(end);
  // The head and foot of a page may be written before all else.
  const isHead = rows.length > 0 && rows.length < late.length && findBeside(late, rows).length === 0;
  if (isHead) return [...lines.slice(0, end), ...placeByHeight(late)];
  const isTable = rows.filter(({ cells }) => cells.length > 1).length > 1;
  // The first line that stands further up again.
  const jump = rows.findIndex(({ y }, index) => index > 0 && y >= rows[index - 1]!.y);
  const [next, before] = jump < 0 ? [late[0], rows] : [rows[jump]!.cells[0], rows.slice(0, jump)];
  if (!isTable || !next || isColumn(late, rows) || isNextCell(next, before)) return [...lines];
  // Rows that consist of late cells only are found first.
  rows.push(...findLateRows(arrange(late, rows)));
  const placed = arrange(late, rows);
  if (hasOtherTexts(placed, rows)) return [...lines];
  for (const { row, height, lines: content } of placed.flatMap(partOutside)) {
    const own = row ?? rows.find(({ y }) => isNear(y, height, content[0]!));
    const cell = { ...joinCell(content), y: own?.y ?? height };
    if (own) own.cells.push(cell);
    else rows.push({ y: height, cells: [cell] });
  }
  rows.sort((one, other) => other.y - one.y);
  return [...lines.slice(0, begin), ...rows.flatMap(clip)];
}

/** Reads the first table, up to the line that stands further up again. */
function findRows(lines: readonly Line[]): { begin: number; end: number; rows: Row[] } {
  let begin = lines.findIndex((line, index) => isBeside(lines[index + 1], line));
  while (begin > 0 && lines[begin - 1]!.y > lines[begin]!.y) begin--;
  const rows: Row[] = [];
  let end = begin;
  for (; begin >= 0 && end < lines.length; end++) {
    const line = lines[end]!;
    // The text of a joined cell may stand alone, further down than the rest of its row or of the next one.
    const isAlone = rows.at(-1)?.cells.length === 1 && !isGoingOn(line, lines[end + 1]);
    const near = rows.slice(isAlone ? -MOST_JOINED : -1);
    const row = near.find(({ cells }) => cells.every((cell) => isInRow(line, cell)));
    if (row) row.cells.push(line);
    else if (line.y > (near.at(-2) ?? near[0] ?? line).y) break;
    else rows.push({ y: line.y, cells: [line] });
  }
  return { begin, end, rows };
}

/** Whether too many of the late lines fit into no row, or stand on the right of the whole table. */
function hasOtherTexts(placed: readonly LateCell[], rows: readonly Row[]): boolean {
  const most = placed.flatMap(({ lines }) => lines).length * MOST_FAULTS;
  const without = placed.flatMap(({ row, lines }) => (row ? [] : lines));
  const right = rightOf(rows.flatMap(({ cells }) => cells));
  const apart = without.filter(({ left }) => left >= right);
  return without.filter((line) => isBetween(line, rows)).length > most || apart.length > Math.max(most, FEW);
}

/** What has no row keeps its lines. */
const partOutside = (cell: LateCell): LateCell[] =>
  cell.row ? [cell] : cell.lines.map((line) => ({ height: line.y, lines: [line] }));

const isNear = (one: number, other: number, { size }: Line) => Math.abs(one - other) < size * SAME_LINE;

/** A text that is too long for its cell reaches over the next one. */
const isInRow = (line: Line, other: Line) =>
  isNear(line.y, other.y, line) && (line.left > other.left || line.right <= other.left);

const isBeside = (line: Line | undefined, before: Line) =>
  line !== undefined && isInRow(line, before) && line.left > before.left;

const isGoingOn = (line: Line, next: Line | undefined) => next !== undefined && isBelow(next, line);

const isBelow = (line: Line, above: Line) => {
  const drop = (above.y - line.y) / line.size;
  return (
    drop > 0.7 && drop < NEXT_LINE && isMet(line, above) && middleOf(line) > (above.floor ?? Number.NEGATIVE_INFINITY)
  );
};

/** Whether the late lines are the next column of a paper: most lines beside them are alone, and as long as a column. */
function isColumn(late: readonly Line[], rows: readonly Row[]): boolean {
  const beside = findBeside(late, rows);
  const all = [...late, ...rows.flatMap(({ cells }) => cells)];
  const width = (rightOf(all) - leftOf(all)) * NARROWEST_COLUMN;
  const full = beside.filter(({ cells: [cell, next] }) => !next && cell!.right - cell!.left > width);
  const isTable = beside.some(({ cells }) => cells.slice(1).some((cell) => late.some((line) => isMet(line, cell))));
  return !isTable && full.length > beside.length / 2;
}

/** Finds the rows that aren't above or below all of the late lines. */
function findBeside(late: readonly Line[], rows: readonly Row[]): Row[] {
  const [top, bottom] = [Math.max(...late.map(({ y }) => y)), Math.min(...late.map(({ y }) => y))];
  return rows.filter(({ y }) => y <= top && y >= bottom);
}

/** Most programs write a cell with all its lines, and then go on beside it. */
function isNextCell(line: Line, rows: readonly Row[]): boolean {
  let top = rows.length - 1;
  const goesOn = ({ cells }: Row, above: Row | undefined) =>
    above?.cells.length === 1
      ? isBelow(cells[0]!, above.cells[0]!)
      : cells.length === 1 && !!above && isBelow(cells[0]!, above.cells.at(-1)!);
  while (goesOn(rows[top]!, rows[top - 1])) top--;
  const isHigher = line.y > rows[top]!.y + line.size * SAME_LINE;
  return top < rows.length - 1 && !isHigher && line.left >= rows.at(-1)!.cells.at(-1)!.right - line.size * 0.5;
}

/** Whether the line is only a little higher or lower than a row. */
const isBetween = ({ y, size }: Line, rows: readonly Row[]) => rows.some((row) => Math.abs(row.y - y) < size * 1.1);

interface LateCell {
  row?: Row;
  height: number;
  lines: Line[];
}

/** Finds the heights at which several cells without a row stand beside one another. */
function findLateRows(cells: readonly LateCell[]): Row[] {
  const found: Row[] = [];
  const without = cells.filter(({ row }) => !row);
  for (const [index, { height, lines }] of without.entries()) {
    const isAt = (y: number) => isNear(y, height, lines[0]!);
    if (without.slice(index + 1).some((other) => isAt(other.height)) && !found.some(({ y }) => isAt(y)))
      found.push({ y: height, cells: [] });
  }
  return found;
}

/** Ways to find the height of a cell's row: the cell's text may be at the bottom, at the top or in the middle. */
const HEIGHTS: ((lines: readonly Line[]) => number)[] = [
  (lines) => lines.at(-1)!.y,
  (lines) => lines[0]!.y,
  (lines) => (lines[0]!.y + lines.at(-1)!.y) / 2,
];

/**
 * How badly a cell fits into a row. Two cells that fit well are better than one with two lines. Chinese characters stand a
 * little higher or lower than figures.
 */
const misfit = (row: Row, height: number, { size }: Line) =>
  (Math.min(...[row, ...row.cells].map(({ y }) => Math.abs(y - height))) / size) * 10 - 3;
const MOST_MISFIT = SAME_LINE * 10;

/** An amount never has a second line, but a date may. */
const isAmount = (text: string) => isFigure(text) && !/\d-/.test(text);

/** Divides the lines into cells, so that as many as possible fit into a row. */
function arrange(late: readonly Line[], rows: readonly Row[]): LateCell[] {
  const ways = HEIGHTS.map((heightOf) => arrangeBy(heightOf, late, rows));
  return ways.reduce((one, other) => (other.cost < one.cost ? other : one)).cells;
}

function arrangeBy(heightOf: (lines: readonly Line[]) => number, late: readonly Line[], rows: readonly Row[]) {
  const right = Math.max(...rows.flatMap(({ cells }) => cells.map((cell) => cell.right)));
  const best: { cost: number; cells: LateCell[] }[] = [{ cost: 0, cells: [] }];
  for (let end = 1; end <= late.length; end++) {
    for (let start = end - 1; start >= Math.max(end - MOST_LINES, 0); start--) {
      const first = late[start]!;
      const next = late[start + 1];
      if (start < end - 1 && ((isAmount(first.text) && isFigure(next!.text)) || !isBelow(next!, first))) break;
      const lines = late.slice(start, end);
      const height = heightOf(lines);
      const row = rows.find(({ y, cells }) => isNear(y, height, first) && hasSpace(cells, first, right));
      const cost =
        best[start]!.cost + (row ? misfit(row, height, first) : lines.length * (late.length + MOST_MISFIT) + 1);
      if (cost < (best[end]?.cost ?? Number.POSITIVE_INFINITY))
        best[end] = { cost, cells: [...best[start]!.cells, { row, height, lines }] };
    }
  }
  return best.at(-1)!;
}

/**
 * Whether the row has space for the cell. Text on the right of the whole table isn't a cell, but the second column of a
 * paper.
 */
function hasSpace(cells: readonly Line[], { left, size }: Line, right: number): boolean {
  return left < right && !clip({ cells }).some((cell) => isMet(cell, { left, right: left + size }));
}

/** Returns the cells of a row from left to right. If a text extends into the next cell, that part isn't counted. */
function clip({ cells }: { cells: readonly Line[] }): Line[] {
  const sorted = cells.toSorted((one, other) => one.left - other.left || other.y - one.y);
  return sorted.map((cell, index) => {
    const next = sorted.slice(index + 1).find(({ left }) => left > cell.left + cell.size);
    const cut = <Part extends Span>(part: Part): Part => ({
      ...part,
      left: Math.min(part.left, next?.left ?? part.left),
      right: Math.min(part.right, next?.left ?? part.right),
    });
    return { ...cut(cell), words: cell.words.map(cut) };
  });
}
