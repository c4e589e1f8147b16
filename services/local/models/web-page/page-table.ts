// Finds out which tables hold data, and where their cells stand.
import { type CellPlace, placeCells } from "@velmora/shared/utils/joined-cells.ts";
import { childElements, findElement, type PageElement, textOf } from "./page-tree.ts";

interface Cell {
  element: PageElement;
  columns: number;
  rows: number;
}

export interface DataTable {
  captions: PageElement[];
  rows: CellPlace<Cell>[][];
  width: number;
}

/** A longer text in a table of one row is a column of the page. */
const LONGEST_CELL = 300;
/** No person could read a larger one. */
const MOST_PLACES = 2_000_000;

/** Undefined for a table that only arranges the page. */
export function readTable(table: PageElement): DataTable | undefined {
  if (/^(?:presentation|none)$/.test(table.attributes.role ?? "") || findElement(table, isSection)) return undefined;
  const sections = childElements(table).filter(({ name }) => /^(?:thead|tbody|tfoot)$/.test(name));
  const rows = [table, ...sections].flatMap((section) => {
    const own = childElements(section, "tr");
    return own.map((row, index) => cellsOf(row, own.length - index));
  });
  if (rows.length === 1 && rows[0]!.some(({ element }) => textOf(element).length > LONGEST_CELL)) return undefined;
  const widest = rows.reduce((most, row) => Math.max(most, row.length), 0);
  if (rows.length * widest > MOST_PLACES) return undefined;
  const grid = placeCells(rows, (cell) => cell);
  const width = grid.reduce((most, row) => Math.max(most, row.length), 0);
  return width > 1 ? { captions: childElements(table, "caption"), rows: grid, width } : undefined;
}

const isSection = ({ name }: PageElement) => /^(?:table|pre|h[1-3]|article|form)$/.test(name);

/** A cell can't reach out of its part of the table. */
function cellsOf(row: PageElement, rowsLeft: number): Cell[] {
  const cells = childElements(row).filter(({ name }) => name === "td" || name === "th");
  return cells.map((element) => ({
    element,
    columns: Number.parseInt(element.attributes.colspan ?? "", 10) || 1,
    rows: Math.min(Number.parseInt(element.attributes.rowspan ?? "1", 10) || rowsLeft, rowsLeft),
  }));
}
