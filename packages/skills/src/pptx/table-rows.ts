// Adds rows to a table on a slide and takes them out. Cells may reach over several rows: the first one says over how many.
import { SAME_AS_ABOVE } from "@velmora/documents/word/merged-cells.ts";
import {
  attribute,
  child,
  childElements,
  closest,
  descendants,
  type Element,
  insert,
  insertAfter,
  remove,
  setAttribute,
} from "@velmora/documents/xml.ts";
import { Problem } from "../shared/commands.ts";

const isBelow = (cell: Element | undefined) => /^(1|true)$/.test(attribute(cell, "vMerge") ?? "");
const isBeside = (cell: Element | undefined) => /^(1|true)$/.test(attribute(cell, "hMerge") ?? "");
/** Whether a merged cell covers this one, so that nobody would see its words. */
export const isCovered = (cell: Element) => isBelow(cell) || isBeside(cell);
const cellsOf = (row: Element | undefined) => (row ? childElements(row, "a:tc") : []);
const rowsOf = (row: Element) => childElements(row.parentNode, "a:tr");
const SMALLEST_ROW = 260_000;

/** Where the words of a cell are shown, counted from 1. */
export function shownPlace(rows: readonly Element[], row: number, column: number): { row: number; column: number } {
  const cell = cellsOf(rows[row - 1])[column - 1];
  if (row > 1 && isBelow(cell)) return shownPlace(rows, row - 1, column);
  return column > 1 && isBeside(cell) ? shownPlace(rows, row, column - 1) : { row, column };
}

/** Puts a row like this one below `last`, for these words. Gives its cells. */
export function copyRow(source: Element, last: Element, words: readonly string[]): Element[] {
  const copy = source.cloneNode(true) as Element;
  // The row's number in newer programs must not come twice.
  for (const mark of childElements(copy, "a:extLst")) remove(mark);
  const below = cellsOf(rowsOf(last)[rowsOf(last).indexOf(last) + 1]);
  insertAfter(copy, last);
  const cells = cellsOf(copy);
  const [body] = descendants(copy, "a:txBody");
  for (const [column, cell] of cells.entries()) {
    // Some programs write no text into covered cells.
    if (body && !child(cell, "a:txBody")) insert(cell, body.cloneNode(true) as Element, cell.firstChild);
    const isEmpty = !words[column] || words[column] === SAME_AS_ABOVE;
    let shown: string | undefined;
    cell.removeAttribute("rowSpan");
    if (isBelow(below[column]) || (isBelow(cell) && isEmpty)) {
      cell.setAttribute("vMerge", "1");
      shown = reach(copy, column, 1);
    } else cell.removeAttribute("vMerge");
    if (isCovered(cell) && !isEmpty && words[column] !== shown)
      throw new Problem(
        `新行的第 ${column + 1} 格与旁边的是合并的，放不下“${words[column]}”。这一格给 ""，或换一行插入。`,
      );
  }
  return cells;
}

export function deleteRow(row: Element): void {
  const rows = rowsOf(row);
  if (rows.length === 1) throw new Problem("表格只剩一行，不能删除。");
  const below = cellsOf(rows[rows.indexOf(row) + 1]);
  for (const [column, cell] of cellsOf(row).entries()) {
    const span = Number(attribute(cell, "rowSpan") ?? 1);
    const heir = below[column];
    if (isBelow(cell)) reach(row, column, -1);
    else if (span > 1 && heir) {
      heir.removeAttribute("vMerge");
      if (span > 2) setAttribute(heir, "rowSpan", span - 1);
      const [words, old] = [child(cell, "a:txBody"), child(heir, "a:txBody")];
      if (words) insert(heir, words, heir.firstChild);
      if (words && old) remove(old);
    }
  }
  remove(row);
}

/** Makes the cell that begins above reach over more rows, or fewer. Gives its words. */
function reach(row: Element, column: number, more: number): string | undefined {
  const rows = rowsOf(row);
  const first = rows.slice(0, rows.indexOf(row)).findLast((above) => !isBelow(cellsOf(above)[column]));
  const cell = cellsOf(first)[column];
  if (!cell) return undefined;
  const span = Number(attribute(cell, "rowSpan") ?? 1) + more;
  if (span > 1) setAttribute(cell, "rowSpan", span);
  else cell.removeAttribute("rowSpan");
  return cell.textContent?.trim();
}

/** The frame is as high as its rows. They get lower where the slide would end before them; false if that isn't enough. */
export function fitTable(frame: Element, slideHeight: number): boolean {
  const rows = descendants(frame, "a:tr");
  const heights = rows.map((row) => Number(attribute(row, "h") ?? 0));
  const place = child(frame, "p:xfrm");
  const size = child(place, "a:ext");
  const top = Number(attribute(child(place, "a:off"), "y") ?? 0);
  const room = slideHeight * 0.94 - top;
  const total = heights.reduce((sum, height) => sum + height, 0);
  const scale = Math.min(1, room / total);
  const isInGroup = closest(frame, "p:grpSp") !== undefined;
  const fitted = heights.map((height) =>
    isInGroup ? height : Math.max(Math.round(height * scale), Math.min(height, SMALLEST_ROW)),
  );
  for (const [index, row] of rows.entries()) setAttribute(row, "h", fitted[index]!);
  const height = fitted.reduce((sum, row) => sum + row, 0);
  if (size) setAttribute(size, "cy", height);
  return isInGroup || height <= room * 1.01;
}
