// Adds new groups to a report: a row below or between the others, or a column beside them.
import { shownText } from "@velmora/documents/workbook/cell-value.ts";
import { ownTables } from "@velmora/documents/workbook/own-tables.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { Value } from "@velmora/documents/workbook/values.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { insertColumn } from "./insert-column.ts";
import { tellMissed } from "./insert-rows.ts";
import { isEmptyRow } from "./new-records.ts";
import type { Editing } from "./operations/editing.ts";
import { insertRecords } from "./operations/records.ts";
import type { Picker } from "./picking-formulas.ts";
import { isMisread } from "./summary.ts";
import { makeRoom } from "./table-look.ts";

/** Rows below each other, with formulas that pick the records of a group. */
export interface Report {
  sheet: Sheet;
  top: number;
  bottom: number;
  /** The columns that name the groups of the rows. None if the formulas say them themselves. */
  names: number[];
  /** The row that names the groups of the columns, if the report has such. */
  heads?: { row: number; columns: number[] };
  pickers: Picker[];
}

/** Naming more would take long. */
const MOST_NAMED = 20;

function quoteSome(names: readonly string[]): string {
  const some = `“${names.slice(0, MOST_NAMED).join("”“")}”`;
  return names.length > MOST_NAMED ? `${some} 等 ${names.length} 组` : some;
}

function tellMissing({ sheet }: Report, shown: readonly string[], kind: "行" | "列"): string[] {
  return [`注意：${sheet.name} 没有${quoteSome(shown)}的${kind}，新记录没有算进去，要补上`];
}

const byNumbers = new Intl.Collator("zh-CN", { numeric: true });

/** Not a number if the names have no order: texts have one if only their numbers differ. */
function compareNames(one: Value, other: Value): number {
  if (typeof one === "number" && typeof other === "number") return one - other;
  const [shape, otherShape] = [one, other].map((name) => String(name).replace(/\d+/g, "#"));
  return shape!.includes("#") && shape === otherShape ? byNumbers.compare(String(one), String(other)) : Number.NaN;
}

/**
 * How a report orders its groups: by time, also with the newest first. Texts with the oldest first come as the records do,
 * since "1月" may follow "12月".
 */
function orderOf(known: readonly Value[]): (one: Value, other: Value) => number {
  const isFalling = known.every((other, at) => at === 0 || compareNames(known[at - 1], other) >= 0);
  // Two texts may also be "12月" and "1月".
  const isSure = typeof known[0] === "number" || new Set(known).size > 2;
  const isNewestFirst = isFalling && isSure && compareNames(known[0], known.at(-1)) > 0;
  return (one, other) => {
    if (isNewestFirst) return -compareNames(one, other);
    return typeof one === "number" ? compareNames(one, other) : Number.NaN;
  };
}

/** The place of a new group among others: in their order, or at the end. */
function placeAmong(known: readonly Value[], name: Value): number {
  const order = orderOf(known);
  const isInOrder = known.every((other, at) => at === 0 || order(known[at - 1], other) <= 0);
  const later = isInOrder ? known.findIndex((other) => order(name, other) < 0) : -1;
  return later < 0 ? known.length : later;
}

/** Some formulas would take such a name for a pattern or a number. */
function areMisread({ pickers }: Report, known: readonly Value[], missing: readonly Value[]): boolean {
  const isExact = pickers.some(({ text }) => /SUMPRODUCT|AGGREGATE/i.test(text));
  return !isExact && missing.some(isMisread) && !known.some(isMisread);
}

export function addRows(
  editing: Editing,
  report: Report,
  source: Sheet,
  known: readonly (readonly Value[])[],
  missing: readonly (readonly Value[])[],
): string[] {
  const { workbook } = editing;
  const { sheet, top, bottom, names } = report;
  const periods = known.slice(0, bottom - top + 1).map(([name]) => name);
  const order = orderOf(periods);
  const sorted = missing.toSorted(([one], [other]) => order(one, other) || 0);
  const formats = names.map((column) => workbook.styles.numberFormat(sheet.cell(top, column)?.style));
  const shown = sorted.map((group) =>
    group.map((name, at) => shownText(name, formats[at]!, workbook.from1904)).join(" "),
  );
  // In a form, names are written into the empty rows. Below joined cells, a row belongs to the one above.
  const isFull = known.flat().every((name) => (name ?? "") !== "");
  if (sheet === source || !isFull || !isPlain(workbook, report) || areMisread(report, known.flat(), missing.flat()))
    return tellMissing(report, shown, "行");

  const left = sheet.used!.left;
  const rowOf = (group: readonly Value[]) =>
    Array.from({ length: names.at(-1)! - left + 1 }, (_, index) => {
      const name = group[names.indexOf(left + index)];
      return typeof name === "string" ? `'${name}` : typeof name === "number" ? name : null;
    });
  const places = Map.groupBy(sorted, ([name]) => top + placeAmong(periods, name));
  const notes = [...places].reverse().map(([row, groups]) => {
    const { followers, area } = insertRecords(editing, sheet, row, groups.map(rowOf));
    editing.later(() => makeRoom(workbook, sheet, area));
    return tellMissed(followers);
  });
  editing.outdateResults();
  return [`${sheet.name} 加了新的行${quoteSome(shown)}${notes.join("")}`];
}

/**
 * Whether a new row would only need the names of its group: nothing else is typed there, and no other table is beside it.
 */
function isPlain(workbook: Workbook, { sheet, top, bottom, names }: Report): boolean {
  const isFilled = (row: number, column: number) => workbook.text(sheet.cell(row, column)) !== "";
  const isOwn = (column: number) => isFilled(bottom, column) || isFilled(top - 1, column);
  let [left, right] = [names[0]!, names[0]!];
  while (isOwn(left - 1)) left--;
  while (isOwn(right + 1)) right++;
  const isTyped = [...sheet.rows.get(bottom)!.cells].some(
    ([column, { formula }]) => isFilled(bottom, column) && !formula && !names.includes(column),
  );
  const hasNeighbour = [top, bottom, bottom + 1].some((row) =>
    [...(sheet.rows.get(row)?.cells.keys() ?? [])].some(
      (column) => (column < left || column > right) && isFilled(row, column),
    ),
  );
  return !isTyped && !hasNeighbour;
}

/** In a row of names above the columns. */
export function addColumns(
  editing: Editing,
  report: Report,
  source: Sheet,
  known: readonly Value[],
  missing: readonly Value[],
): string[] {
  const { workbook } = editing;
  const { sheet } = report;
  const { row, columns } = report.heads!;
  const format = workbook.styles.numberFormat(sheet.cell(row, columns[0]!)?.style);
  const show = (names: readonly Value[]) => names.map((name) => shownText(name, format, workbook.from1904));
  const isSafe = sheet !== source && areAlone(workbook, report) && !areMisread(report, known, missing);
  const order = orderOf(known);
  const sorted = missing.toSorted((one, other) => order(one, other) || 0);
  const added = sorted.filter((name) => isSafe && placeAmong(known, name) > 0);
  for (const name of added.toReversed()) {
    const like = columns.slice(0, placeAmong(known, name));
    const column = like.at(-1)! + 1;
    insertColumn(workbook, sheet, like, (at, formula) => editing.copyFormula(sheet, at, column, formula));
    workbook.setValue(sheet.editCell(row, column), name);
    editing.later(() => makeRoom(workbook, sheet, { ...sheet.used!, left: column, right: column }));
  }
  if (added.length > 0) editing.outdateResults();
  const left = sorted.filter((name) => !added.includes(name));
  return [
    ...(added.length > 0 ? [`${sheet.name} 加了新的列${quoteSome(show(added))}`] : []),
    ...(left.length > 0 ? tellMissing(report, show(left), "列") : []),
  ];
}

/** Typed figures among the formulas, or another table in the same columns, would be torn apart. */
function areAlone(workbook: Workbook, { sheet, heads }: Report): boolean {
  const { row, columns } = heads!;
  const last = columns.at(-1)!;
  let end = row;
  while (!isEmptyRow(sheet, end + 1, last, last)) end++;
  const isPart = (at: number) => at === row || (at > row && at <= end && sheet.cell(at, last)?.formula !== undefined);
  return (
    last - columns[0]! === columns.length - 1 &&
    [...sheet.rows.keys()].every((at) => isEmptyRow(sheet, at, last, last) || isPart(at)) &&
    !ownTables(workbook).some((table) => table.sheet === sheet)
  );
}
