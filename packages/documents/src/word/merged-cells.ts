// Cells that reach over several rows. In the file each of these rows has a cell of its own there; only the first one's
// content is shown.
import { attribute, child, childElements, closest, type Element, isElement, remove, setAttribute } from "../xml.ts";
import { rowCells, tableRows } from "./document.ts";

/** How the reader shows the cells below the first. */
export const SAME_AS_ABOVE = "（同上）";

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

/** In the next row, at the same place. */
export function cellBelow(cell: Element): Element | undefined {
  const row = closest(cell, "w:tr")!;
  const rows = tableRows(closest(row, "w:tbl")!);
  const next = rows[rows.indexOf(row) + 1];
  return next && rowCells(next).find((candidate) => columnOf(candidate) === columnOf(cell));
}

/** Cells may also reach over several columns. */
function columnOf(cell: Element): number {
  const cells = rowCells(closest(cell, "w:tr")!);
  const widths = cells.slice(0, cells.indexOf(cell)).map((before) => child(before, "w:tcPr", "w:gridSpan"));
  return widths.reduce((sum, width) => sum + Number(attribute(width, "w:val") ?? 1), 0);
}

/** Before a row goes: the content of cells that go on below it moves down. */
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
