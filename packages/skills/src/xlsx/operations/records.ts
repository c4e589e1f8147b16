// New records of a table: they go on with the formulas of its columns, and what sums them up takes them in.
import { type Area, columnName, fixRows, rowsNamed, shiftFormula } from "@velmora/documents/workbook/addresses.ts";
import { shownFormula } from "@velmora/documents/workbook/formulas.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { growFrames, ownTables } from "../growing-frames.ts";
import { nameSome } from "../insert-rows.ts";
import { Followers, isBelowRecords, isEmptyRow } from "../new-records.ts";
import { asCopied, type InCell, isCarriedOn, isOfRecord, sumsUp } from "../record-formulas.ts";
import { isBelowData } from "../table.ts";
import type { Editing } from "./editing.ts";
import type { Scalar } from "./operation.ts";

type Rows = readonly (readonly Scalar[])[];

interface Plan {
  records: number;
  filled: Set<number>;
  /** Columns with formulas that the new rows leave open. */
  open: number[];
  /** Goes on with these formulas, once the rows around have moved. */
  fill(editing: Editing, moved: number): void;
}

/** What new rows mean to the table around them. `from` is the first one, `left` the column of their first value. */
export function planRecords(workbook: Workbook, sheet: Sheet, from: number, left: number, rows: Rows): Plan {
  const records = countRecords(sheet, from, left, rows);
  const repeated = records > 0 ? findRepeated(workbook, sheet, from) : new Map<number, Model>();
  const isOpen = (row: readonly Scalar[], column: number) => (row[column - left] ?? null) === null;
  const written = rows.slice(0, records);
  return {
    records,
    filled: new Set([
      ...(written.at(-1) ?? []).flatMap((value, at) => (value === null ? [] : left + at)),
      ...repeated.keys(),
    ]),
    open: [...repeated.keys()]
      .filter((column) => written.some((row) => isOpen(row, column)))
      .sort((one, other) => one - other),
    fill(editing, moved) {
      for (const [column, model] of repeated) {
        const beside = model.row >= from ? model.row + moved : model.row;
        const { formula: text = "", style } = sheet.cell(beside, column)!;
        const marks = rowsNamed(model.copied);
        const formula = fixRows(text, (_, index) => Boolean(marks[index]?.isFixed));
        for (const [index, row] of written.entries()) {
          if (!isOpen(row, column)) continue;
          const own = shiftFormula(formula, from + index - beside, 0);
          editing.setFormula(sheet, from + index, column, shownFormula(own));
          sheet.cell(from + index, column)!.style ??= style;
        }
      }
    },
  };
}

/** Until a row says that it is a total or a note. */
function countRecords(sheet: Sheet, from: number, left: number, rows: Rows): number {
  const end = rows.findIndex((row, index) => {
    const texts = row.map((value) => String(value ?? "").replace(/\s/g, ""));
    return (
      isBelowData(texts) ||
      row.some((value, at) => {
        const text = typeof value === "string" && value.startsWith("=") ? value.slice(1) : "";
        return sumsUp({ text, sheet, row: from + index, column: left + at }, from);
      })
    );
  });
  return end < 0 ? rows.length : end;
}

/** A row beside the new ones that shows how a column's formula goes on. */
interface Model {
  row: number;
  copied: string;
}

/** The columns whose formulas go on in the new rows. */
function findRepeated(workbook: Workbook, sheet: Sheet, from: number): Map<number, Model> {
  const found = new Map<number, Model>();
  // A formula among plain numbers is an exception, unless it builds on them.
  const isAmongNumbers = ({ row, column }: InCell) => {
    const beside = sheet.cell(row < from ? row - 1 : row + 1, column);
    return typeof workbook.value(beside) === "number" && !beside?.formula && !isCarriedOn(sheet, row, column);
  };
  // The last record can be an exception itself, such as one with a discount.
  const beforeLast = from - 2;
  const places = [from - 1, from, beforeLast]
    .filter((row) => !isBelowRecords(workbook, sheet, row))
    .flatMap((row) =>
      [...(sheet.rows.get(row)?.cells ?? [])].flatMap(([column, { formula: text, formulaDetails }]) => {
        const place = { text: text ?? "", sheet, row, column };
        const isMeant = text && !formulaDetails?.t && (row !== beforeLast || sheet.cell(from - 1, column)?.formula);
        return isMeant ? { place, copied: asCopied(place) } : [];
      }),
    );
  // A table that has only begun has no two rows alike.
  const alone = places.filter(
    ({ place, copied }) => place.row !== beforeLast && isOfRecord(place, copied) && !isAmongNumbers(place),
  );
  for (const { place, copied } of [...places.filter(({ copied }) => copied.isRepeated), ...alone])
    if (!found.has(place.column)) found.set(place.column, { row: place.row, copied: copied.text });
  return found;
}

/** For what is written without moving rows, before it is: a table of Excel's own grows; of others it is said what leaves it out. */
export function joinRecords(editing: Editing, sheet: Sheet, area: Area, rows: Rows): string {
  const { workbook } = editing;
  const table = ownTables(workbook, sheet).find(({ area: { bottom, left, right }, hasTotals }) => {
    const isBelow = bottom + 1 >= area.top && bottom < area.bottom && left <= area.right && right >= area.left;
    return isBelow && !hasTotals && isEmptyRow(sheet, bottom + 1, left, right);
  });
  const from = table ? table.area.bottom + 1 : firstBelow(sheet, area);
  if (from === undefined) return "";
  const { records, filled, open, fill } = planRecords(workbook, sheet, from, area.left, rows.slice(from - area.top));
  if (records === 0) return "";
  const place = { sheet, from, moved: 0, records, filled, columns: table?.area ?? area };
  const followers = new Followers(workbook, place);
  growFrames(workbook, place);
  // Some tables have their formulas ready for the months to come.
  const letters = open
    .filter((column) => isEmptyRow(sheet, from, column, column))
    .map(columnName)
    .join("、");
  if (table) {
    followers.write();
    fill(editing, 0);
    return `。表格“${table.name}”已延长到第 ${from + records - 1} 行${letters && `，${letters} 列的公式照上一行填好`}`;
  }
  followers.write(({ isOfSheet }) => Boolean(isOfSheet));
  const ending = [...followers.totals, ...followers.grown, ...followers.missed];
  const notes = [
    ...(ending.length > 0 ? [`${nameSome(ending)} 引用的区域只到第 ${from - 1} 行，不含新写的行`] : []),
    ...(letters && area.left < area.right ? [`${letters} 列的公式没有接到新行`] : []),
  ];
  return notes.length > 0 ? `。注意：${notes.join("；")}。用 insertRows 写（before: ${from}），就会一并接上` : "";
}

/** The first row of the area that is still empty there, if there is something right above it. */
function firstBelow(sheet: Sheet, { top, left, bottom, right }: Area): number | undefined {
  for (let row = top; row <= bottom; row++)
    if (isEmptyRow(sheet, row, left, right))
      return row > 1 && !isEmptyRow(sheet, row - 1, left, right) ? row : undefined;
  return undefined;
}
