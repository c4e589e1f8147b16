// Some programs, such as LibreOffice Calc, write a table in two rounds: first the cells with a short text, row by row, then
// those whose text is wrapped or mixed. Read in this order, the second ones would stand below the table, without their rows.
import { isMet, type Line } from "./span.ts";

interface Row {
  y: number;
  cells: Line[];
}

/** Parts of the letters' size. */
const SAME_LINE = 0.35;
const NEXT_LINE = 1.85;
/** If a larger share of the cells doesn't fit into the rows, the text isn't such a table. */
const MOST_FAULTS = 0.3;

/** Puts each late cell into its row. Other pages stay as they are: columns of papers are read one after the other. */
export function placeLateCells(lines: readonly Line[]): Line[] {
  const begin = lines.findIndex((line, index) => isBeside(lines[index + 1], line));
  const rows: Row[] = [];
  let end = begin;
  for (; begin >= 0 && end < lines.length; end++) {
    const line = lines[end]!;
    const last = rows.at(-1);
    if (last && isBeside(line, last.cells.at(-1)!)) last.cells.push(line);
    else if (last && line.y > last.y) break;
    else rows.push({ y: line.y, cells: [line] });
  }
  const isTable = rows.filter(({ cells }) => cells.length > 1).length > 2;
  if (!isTable) return [...lines];
  // Printed column letters are a row of their own.
  const [first] = rows;
  const covered = lines
    .slice(end)
    .find((line) => line.y > first!.y + line.size * 0.7 && first!.cells.some((cell) => isMet(cell, line)));
  const heads = covered ? lines.slice(end).filter((line) => isNear(line.y, covered.y, covered)) : [];
  const late = lines.slice(end).filter((line) => !heads.includes(line));
  if (late.length === 0 || !late.every((line) => fits(line, rows))) return [...lines];
  const columns = columnsOf(late);
  const { cells, faults } = ALIGNMENTS.map((alignment) => arrange(columns, rows, alignment)).reduce((best, other) =>
    other.faults < best.faults ? other : best,
  );
  if (faults > cells.length * MOST_FAULTS) return [...lines];
  for (const { row, lines: content } of cells) {
    const place = row.cells.findIndex((cell) => cell.left > content[0]!.left);
    row.cells.splice(place < 0 ? row.cells.length : place, 0, ...content);
  }
  return [...lines.slice(0, begin), ...heads, ...rows.flatMap((row) => row.cells)];
}

function isBeside(line: Line | undefined, before: Line): boolean {
  return (
    line !== undefined &&
    Math.abs(line.y - before.y) < line.size * SAME_LINE &&
    line.left >= before.right - line.size * 0.5
  );
}

/** Whether the line is beside the table, where there is nothing else. */
function fits(line: Line, rows: readonly Row[]): boolean {
  const { y, size } = line;
  if (y > rows[0]!.y + size * 4 || y < rows.at(-1)!.y - size * 4) return false;
  return rows.every((row) => Math.abs(row.y - y) > size * 0.7 || !row.cells.some((cell) => isMet(cell, line)));
}

/** Groups lines that are directly below each other. */
function columnsOf(lines: readonly Line[]): Line[][] {
  const columns: Line[][] = [];
  for (const line of lines) {
    const own = columns.find((column) => column.some((other) => isMet(other, line)));
    if (own) own.push(line);
    else columns.push([line]);
  }
  return columns.map((column) => column.sort((one, other) => other.y - one.y));
}

interface LateCell {
  row: Row;
  lines: Line[];
}

interface Alignment {
  rowOf(line: Line, rows: readonly Row[], column: readonly Line[]): Row | undefined;
  /** The height at which such a cell meets the others of its row. */
  heightOf(lines: readonly Line[]): number;
}

const isNear = (one: number, other: number, { size }: Line) => Math.abs(one - other) < size * SAME_LINE;

/** Texts may stand at the bottom, at the top or in the middle of their row. */
const ALIGNMENTS: Alignment[] = [
  {
    rowOf: (line, rows) => rows.find(({ y }) => y < line.y || isNear(y, line.y, line)),
    heightOf: (lines) => lines.at(-1)!.y,
  },
  {
    rowOf: (line, rows) => rows.findLast(({ y }) => y > line.y || isNear(y, line.y, line)),
    heightOf: (lines) => lines[0]!.y,
  },
  {
    rowOf: (line, rows, column) => {
      const distance = ({ y }: Row) => Math.abs(y - line.y);
      // Centred text has the same number of lines above and below the middle.
      const balanced = rows.filter(({ y }) => column.some((other) => isNear(2 * y - line.y, other.y, line)));
      return (balanced.length > 0 ? balanced : [...rows]).sort((one, other) => distance(one) - distance(other))[0];
    },
    heightOf: (lines) => (lines[0]!.y + lines.at(-1)!.y) / 2,
  },
];

function arrange(columns: readonly Line[][], rows: readonly Row[], { rowOf, heightOf }: Alignment) {
  const cells: LateCell[] = [];
  for (const column of columns) {
    const begun = cells.length;
    for (const line of column) {
      const row = rowOf(line, rows, column) ?? rows[0]!;
      const cell = cells.slice(begun).find((candidate) => candidate.row === row);
      if (cell) cell.lines.push(line);
      else cells.push({ row, lines: [line] });
    }
  }
  const isRight = ({ row, lines }: LateCell) =>
    isNear(heightOf(lines), row.y, lines[0]!) &&
    lines.every((line, index) => index === 0 || lines[index - 1]!.y - line.y < line.size * NEXT_LINE);
  return { cells, faults: cells.filter((cell) => !isRight(cell)).length };
}
