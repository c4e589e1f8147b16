// Finds the tables among the rows of a PDF's page, and shows them with a tab between their columns.
import type { Block } from "./blocks.ts";
import { findColumns, joinWords, partFigures, putInColumns } from "./columns.ts";
import { MOST_ROWS_OF_HEAD } from "./limits.ts";
import { type Cell, isFigure, isMet, joinCell, type Line, type Span } from "./span.ts";

/** Finds the tables, and the texts between them. Below the title of a group, a table goes on in the same columns. */
export function rowsToTables(rows: readonly Block[][]): Block[][][] {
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
export function tableToLines(rows: readonly Block[][]): string[] {
  const table = readCells(rows);
  const lines = putInColumns(table, findColumns(table));
  return rows.flatMap((row) => (row.length > 1 ? lines.shift()! : row[0]!.map(({ text }) => text)));
}
