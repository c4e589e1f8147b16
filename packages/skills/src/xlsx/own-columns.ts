// A table that was made with Ctrl+T has names for its columns, which formulas use. Excel calls a file damaged whose names differ
// from the cells above the columns, so both change together.
import {
  type Area,
  areaName,
  cellName,
  columnName,
  isTogether,
  readArea,
} from "@velmora/documents/workbook/addresses.ts";
import type { Cell } from "@velmora/documents/workbook/cells.ts";
import { columnKey, renameColumns } from "@velmora/documents/workbook/column-names.ts";
import { shiftFormula } from "@velmora/documents/workbook/formula-text.ts";
import { type OwnTable, ownTables } from "@velmora/documents/workbook/own-tables.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { attribute, child, childElements, create, insert, remove, setAttribute } from "@velmora/documents/xml.ts";
import { Problem } from "../shared/commands.ts";
import { formulaPlaces } from "./formula-places.ts";
import { isEmptyRow } from "./new-records.ts";
import type { Scalar } from "./operations/operation.ts";

type Rows = readonly (readonly Scalar[])[];

interface Taken {
  /** What is left to be written: the names of columns are in their cells. */
  rows: Rows;
  /** New columns of a table, in all its rows. */
  added?: Area;
  /** What the agent has to know. */
  line: string;
}

/** Called before `rows` are written. What comes right beside a table becomes a part of it, as in Excel. */
export function takeColumns(workbook: Workbook, sheet: OwnTable["sheet"], written: Area, rows: Rows): Taken {
  const tables = ownTables(workbook).filter((table) => table.sheet === sheet);
  const grown = tables.find((table) => isBeside(table, written, rows, tables));
  const added = grown && { ...grown.area, left: grown.area.right + 1, right: written.right };
  if (grown) setArea(grown, { ...grown.area, right: written.right });
  const named = tables.find(({ area, hasHeader }) => hasHeader && isTogether({ ...area, bottom: area.top }, written));
  const table = named ?? grown;
  if (!table) return { rows, line: "" };
  const changed = nameColumns(workbook, table, (column) => rows[table.area.top - written.top]?.[column - written.left]);
  const isName = (row: number, column: number) =>
    table.hasHeader && row === table.area.top && column >= table.area.left && column <= table.area.right;
  return {
    rows: rows.map((row, at) =>
      row.map((value, index) => (isName(written.top + at, written.left + index) ? null : value)),
    ),
    added,
    line: [
      added ? `。表格“${table.name}”已加宽到 ${columnName(added.right)} 列` : "",
      changed.length > 0 ? `。表格的列名不能空着或重复，写成了“${changed.join("”“")}”` : "",
    ].join(""),
  };
}

function isBeside({ area, root, hasTotals }: OwnTable, written: Area, rows: Rows, all: readonly OwnTable[]): boolean {
  const { top, bottom, right } = area;
  const isNext = written.left <= right + 1 && written.right > right;
  const isInRows = written.top >= top && written.bottom <= bottom - Number(hasTotals);
  // Those that come from a database have a list of their columns elsewhere.
  if (!isNext || !isInRows || attribute(root, "tableType")) return false;
  const added = { top, bottom, left: right + 1, right: written.right };
  const names = rows[top - written.top]?.slice(added.left - written.left) ?? [];
  const isTaken =
    all.some((other) => isTogether(other.area, added)) ||
    all[0]!.sheet.mergedAreas().some((merged) => isTogether(readArea(merged, bottom), added));
  // A formula beside the names of the columns is a figure about the table.
  if (isTaken || names.some((name) => typeof name === "string" && name.startsWith("="))) return false;
  for (let row = top; row <= bottom; row++) {
    const isWritten = row >= written.top && row <= written.bottom;
    if (!isWritten && !isEmptyRow(all[0]!.sheet, row, added.left, added.right)) return false;
  }
  return true;
}

/** The filter of a table leaves out its total. */
export function setArea(table: OwnTable, area: Area): void {
  table.area = area;
  setAttribute(table.root, "ref", areaName(area));
  const filter = child(table.root, "x:autoFilter");
  if (filter) setAttribute(filter, "ref", areaName({ ...area, bottom: area.bottom - Number(table.hasTotals) }));
}

/** Returns the names that differ from the given ones. */
function nameColumns(
  workbook: Workbook,
  { root, sheet, area, columns, hasHeader, name: table }: OwnTable,
  givenAt: (column: number) => Scalar | undefined,
): string[] {
  const list = child(root, "x:tableColumns")!;
  const entries = childElements(list, "x:tableColumn");
  const wishes = Array.from({ length: area.right - area.left + 1 }, (_, at) => {
    const given = hasHeader ? givenAt(area.left + at) : undefined;
    return given === undefined || given === null ? undefined : String(given).replace(/^'/, "");
  });
  const taken = new Set(columns.flatMap((name, at) => (wishes[at] === undefined ? name.toLowerCase() : [])));
  const renamed = new Map<string, string>();
  const changed: string[] = [];
  let id = Math.max(0, ...entries.map((entry) => Number(attribute(entry, "id"))));
  for (const [at, wish] of wishes.entries()) {
    const before = columns[at];
    if (wish === undefined && before !== undefined) continue;
    if (wish?.startsWith("="))
      throw new Problem(`${cellName(area.top, area.left + at)} 是表格“${table}”的列名，只能是文字，不能是公式。`);
    const name = freeName(wish ?? "", taken);
    taken.add(name.toLowerCase());
    if (name !== wish) changed.push(name);
    if (before !== undefined && before !== name) renamed.set(columnKey(before), name);
    const entry = entries[at] ?? insert(list, create(list, "x:tableColumn", { id: ++id }));
    setAttribute(
      entry,
      "name",
      name.replace(/[\n\r\t]/g, (sign) => `_x000${sign.charCodeAt(0).toString(16)}_`),
    );
    if (hasHeader) workbook.setValue(sheet.editCell(area.top, area.left + at), name);
  }
  setAttribute(list, "count", wishes.length);
  for (const place of renamed.size > 0 ? formulaPlaces(workbook) : []) {
    const text = renameColumns(place.text, table, renamed);
    if (text !== place.text) place.write(text);
  }
  return changed;
}

/** As Excel names them: "列1" without a name, "金额2" where there is a "金额" already. */
function freeName(wish: string, taken: ReadonlySet<string>): string {
  const isFree = (name: string) => !taken.has(name.toLowerCase());
  if (wish.trim() && isFree(wish)) return wish;
  let number = wish.trim() ? 2 : 1;
  while (!isFree((wish.trim() ? wish : "列") + number)) number++;
  return (wish.trim() ? wish : "列") + number;
}

/** Where a formula was written into all rows of a column, Excel also fills in the rows that people add later. */
export function keepColumnFormulas(workbook: Workbook, isWritten: (cell: Cell) => boolean): void {
  for (const { sheet, area, root, hasHeader, hasTotals } of ownTables(workbook)) {
    const [first, last] = [area.top + Number(hasHeader), area.bottom - Number(hasTotals)];
    for (const [at, entry] of childElements(child(root, "x:tableColumns"), "x:tableColumn").entries()) {
      const cell = sheet.cell(first, area.left + at);
      const { formula } = cell ?? {};
      if (!cell || !formula || !isWritten(cell) || cell.formulaDetails?.t) continue;
      const isInAll = Array.from({ length: last - first }, (_, index) => index + 1).every(
        (rows) => sheet.cell(first + rows, area.left + at)?.formula === shiftFormula(formula, rows, 0),
      );
      if (!isInAll) continue;
      const before = child(entry, "x:calculatedColumnFormula");
      if (before) remove(before);
      insert(entry, create(entry, "x:calculatedColumnFormula", {}, formula), entry.firstChild);
    }
  }
}
