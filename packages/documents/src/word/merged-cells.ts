// Cells that reach over several rows or columns. Over rows, each of them has a cell of its own in the file; only the first
// one's content is shown.
import { attribute, child, childElements, closest, type Element, isElement, remove, setAttribute } from "../xml.ts";
import { rowCells, tableRows } from "./document.ts";

export { SAME_AS_ABOVE } from "@velmora/shared/utils/joined-cells.ts";

/** The largest number of columns in Word. */
const MOST_COLUMNS = 63;

const markOf = (cell: Element | undefined) => child(cell, "w:tcPr", "w:vMerge");

export function belongsToAbove(cell: Element | undefined): boolean {
  const mark = markOf(cell);
  return mark !== undefined && attribute(mark, "w:val") !== "restart";
}

export function joinToAbove(cell: Element): void {
  const mark = markOf(cell);
  if (mark) setAttribute(mark, "w:val", "continue");
}

export function separate(cell: Element): void {
  const mark = markOf(cell);
  if (mark) remove(mark);
}

/** Returns the cell below this one. */
export const cellBelow = (cell: Element) => cellBeside(cell, 1);

function cellBeside(cell: Element, step: 1 | -1): Element | undefined {
  const row = closest(cell, "w:tr")!;
  const rows = tableRows(closest(row, "w:tbl")!);
  const next = rows[rows.indexOf(row) + step];
  return next && gridOf(next)[columnOf(cell)]?.cell;
}

const columnOf = (cell: Element) => gridOf(closest(cell, "w:tr")!).findIndex((place) => place.cell === cell);

/** One column of a row. */
export interface Place {
  /** Absent if the row begins further right, or if a cell on the left extends into this column. */
  cell?: Element;
  /** The cell of this row that covers the column. */
  covering?: Element;
  isAbove: boolean;
}

/** Returns an entry for each column of a row. A cell can cover several columns. */
export function gridOf(row: Element): Place[] {
  const countOf = (parent: Element | undefined) => Math.min(Number(attribute(parent, "w:val") ?? 1) || 1, MOST_COLUMNS);
  const skipped = child(row, "w:trPr", "w:gridBefore");
  const places: Place[] = Array.from({ length: skipped ? countOf(skipped) : 0 }, () => ({ isAbove: false }));
  for (const cell of rowCells(row)) {
    const joined = child(cell, "w:tcPr", "w:hMerge");
    const before = places.at(-1);
    if (before && joined && attribute(joined, "w:val") !== "restart") {
      places.push({ covering: before.covering, isAbove: false });
      continue;
    }
    const isAbove = belongsToAbove(cell);
    places.push({ cell, covering: cell, isAbove });
    for (let more = countOf(child(cell, "w:tcPr", "w:gridSpan")); more > 1; more--)
      places.push({ covering: cell, isAbove: false });
  }
  return places;
}

/** Returns the cell with the visible text, which may be in a row further up. */
export function shownCell({ covering }: Place): Element | undefined {
  let found = covering;
  while (found && belongsToAbove(found)) found = cellBeside(found, -1);
  return found;
}

/** Both numbers are counted from 1. */
export function placeOf(cell: Element): { row: number; column: number } {
  const row = closest(cell, "w:tr")!;
  return { row: tableRows(closest(row, "w:tbl")!).indexOf(row) + 1, column: columnOf(cell) + 1 };
}

/** Called before a row is deleted: moves the content of merged cells that continue below into the next row. */
export function passOnMergedCells(row: Element): void {
  for (const cell of rowCells(row)) {
    const below = cellBelow(cell);
    if (!below || belongsToAbove(cell) || !belongsToAbove(below)) continue;
    const content = (of: Element) => childElements(of).filter((node) => !isElement(node, "w:tcPr"));
    for (const node of content(below)) remove(node);
    for (const node of content(cell)) below.appendChild(node);
    setAttribute(markOf(below)!, "w:val", "restart");
  }
}
