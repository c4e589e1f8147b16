// Operations that write values and formulas into cells.
import {
  type Area,
  areaName,
  columnName,
  isTogether,
  readArea,
  readCell,
} from "@velmora/documents/workbook/addresses.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import { percentFormat, readNumber } from "@velmora/documents/workbook/values.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import * as z from "zod/mini";
import { Problem } from "../../shared/commands.ts";
import { textOrList } from "../../shared/operations.ts";
import { findTotalPassed } from "../below-total.ts";
import { tellMixedSum } from "../currency.ts";
import { type FormulaPlace, formulaPlaces, nameOfPlace } from "../formula-places.ts";
import { nameSome } from "../insert-rows.ts";
import { takeColumns } from "../own-columns.ts";
import { keepPivotsWhole } from "../pivots.ts";
import { areasNamed } from "../record-formulas.ts";
import { joinTable, makeRoom } from "../table-look.ts";
import type { Editing } from "./editing.ts";
import { operation, type Scalar, scalar, text } from "./operation.ts";
import { joinRecords } from "./records.ts";
import { areaFrom, putAll, tellShares, tellTextNumbers } from "./writing.ts";

const MOST_SHOWN = 3;

export const valueOperations = [
  operation("set", {
    fields: {
      sheet: text,
      cell: text,
      value: textOrList(z.union([z.array(z.array(scalar)), scalar])),
    },
    needs: "nothing",
    changesValues: true,
    apply(editing, { sheet: name, cell, value }) {
      const { workbook } = editing;
      const { row, column } = readCell(cell);
      const sheet = workbook.sheet(name);
      // A single null empties the cell. In a list of rows, it leaves the cell as it is.
      const rows = Array.isArray(value) ? value : [[value ?? ""]];
      if (!rows.some(({ length }) => length > 0)) throw new Problem("value 里没有内容。");
      const area = areaFrom(row, column, rows);
      keepArraysWhole(sheet, area);
      keepPivotsWhole(workbook, sheet, (pivot) => isTogether(pivot, area));
      // All new rows get the formatting of the data above the first one, but not that of a form's title.
      const titles = sheet.mergedAreas().map((merged) => readArea(merged, 1));
      const isTitle = (at: number) =>
        titles.some(({ top, left, bottom, right }) => row > top && row - 1 <= bottom && at >= left && at <= right);
      const lookOf = (at: number) => (isTitle(at) ? undefined : lookAbove(workbook, sheet, row, at));
      const isNew = Array.isArray(value) && !sheet.cell(row, column);
      const isEmptying = rows.flat().every((given) => (given ?? "") === "");
      const passed = isEmptying ? undefined : findTotalPassed(workbook, sheet, area, rows, false);
      const joined = isEmptying ? "" : joinRecords(editing, sheet, area, rows);
      const onTable = passed ? tellPassed(passed, area) : joined;
      const moved = tellMoved(workbook, sheet, area, rows);
      if (!passed) noteFixed(editing, sheet, area, rows);
      const replaced = tellReplaced(workbook, sheet, area, rows);
      const { rows: rest, added, line } = takeColumns(workbook, sheet, area, rows);
      if (isNew || added) editing.later(() => joinTable(workbook, sheet, added ?? area));
      putAll(editing, sheet, row, column, rest, lookOf);
      editing.later(() => makeRoom(workbook, sheet, area));
      const notes = [
        replaced,
        tellUnprinted(workbook, sheet, area),
        onTable,
        line,
        moved,
        tellTextNumbers(workbook, sheet, area, rows),
        tellShares(workbook, sheet, area, rows),
        tellMixedSum(workbook, sheet, rows.flat()),
      ];
      return `写入 ${name}!${areaName(area)}${notes.join("")}`;
    },
  }),
];

/** What stood there: an address may be an old one, or one row too low. */
function tellReplaced(
  workbook: Workbook,
  sheet: Sheet,
  { top, left }: Area,
  rows: readonly (readonly Scalar[])[],
): string {
  const old = rows.flatMap((row, index) =>
    row.flatMap((given, at) => {
      const cell = sheet.cell(top + index, left + at);
      const text = workbook.text(cell);
      const plain = String(given).replace(/^'/, "");
      const value = percentFormat(plain) ? String(readNumber(plain)) : plain;
      const isSame = given === null || [text, `=${cell?.formula}`].includes(value);
      return isSame || text === "" ? [] : text;
    }),
  );
  if (old.length === 0) return "";
  const shown = old.slice(0, MOST_SHOWN).map((text) => (text.length > 20 ? `${text.slice(0, 20)}…` : text));
  return `，原来是“${shown.join("、")}”${old.length > MOST_SHOWN ? ` 等 ${old.length} 格` : ""}`;
}

function tellPassed({ total, before }: { total: number; before: number }, { top }: Area): string {
  const again = `改成 insertRows（before: ${before}）重做，就会一并接上；别在这个输出上再写一遍`;
  return total < top
    ? `。注意：第 ${total} 行是合计，写在它下面的不会计入。是漏记的记录，就把这一项${again}。本来就该在合计下面的，不用动`
    : `。注意：第 ${total} 行是合计，已被新写的记录盖掉。要计入，把${total > top ? `从第 ${total} 行起的记录` : "这一项"}${again}`;
}

/** Refuses to change only a part of an array formula's results. Excel doesn't allow that, and would restore them. */
function keepArraysWhole(sheet: Sheet, area: Area): void {
  const { top, left } = area;
  for (const { cells } of sheet.rows.values()) {
    for (const { formulaDetails: { t: kind, ref = "" } = {} } of cells.values()) {
      if (kind !== "array" || !ref.includes(":")) continue;
      const array = readArea(ref, 1);
      const hasFormula = top <= array.top && left <= array.left;
      if (isTogether(array, area) && !hasFormula)
        throw new Problem(`${sheet.name}!${ref} 是一个数组公式的结果，只能从它的第一格起整块改写。`);
    }
  }
}

/**
 * Returns the formatting of the cell above, for a new cell at the end of a column. That of a column name isn't copied.
 */
function lookAbove(workbook: Workbook, sheet: Sheet, row: number, column: number): number | undefined {
  const above = sheet.cell(row - 1, column);
  const isName = typeof workbook.value(above) === "string" && workbook.styles.isBold(above?.style);
  return isName ? undefined : above?.style;
}

/**
 * Columns can't be inserted. For a new month, agents write it over the column with the total, and the total beside it.
 * Formulas outside then refer to the month. The name of the total, which is in another column now, shows this.
 */
function tellMoved(workbook: Workbook, sheet: Sheet, area: Area, rows: readonly (readonly Scalar[])[]): string {
  const names = area.bottom > area.top ? rows[0]! : [];
  const moved = names.flatMap((name, at) => {
    const before = workbook.value(sheet.cell(area.top, area.left + at));
    return typeof before === "string" && before !== name && names.includes(before) ? area.left + at : [];
  });
  if (moved.length === 0) return "";
  const isWritten = ({ row = 0, column = 0, ...place }: FormulaPlace) =>
    place.sheet === sheet && isTogether(area, { top: row, bottom: row, left: column, right: column });
  const users = formulaPlaces(workbook).filter((place) => {
    const named = areasNamed(place.text, sheet.name, place.sheet?.name);
    const isMeant = named.some(
      (one) => one && one.bottom > area.top && moved.some((column) => one.left <= column && one.right >= column),
    );
    return isMeant && !place.isOfSheet && !isWritten(place);
  });
  if (users.length === 0) return "";
  const letters = moved.map(columnName).join("、");
  return `。注意：${letters} 列的内容移到了别的列，${nameSome(new Set(users.map(nameOfPlace)))} 还引用着原来的位置，要跟着改`;
}

/** Notes the formulas in whose place numbers are written. "=28+35" is none. */
function noteFixed(editing: Editing, sheet: Sheet, { top, left }: Area, rows: readonly (readonly Scalar[])[]): void {
  for (const [index, row] of rows.entries())
    for (const [at, given] of row.entries()) {
      const cell = sheet.cell(top + index, left + at);
      const isCalculated = /\p{L}/u.test(cell?.formula ?? "") && typeof editing.workbook.value(cell) === "number";
      if (typeof given === "number" && isCalculated) editing.noteFixed(cell!);
    }
}

function tellUnprinted(workbook: Workbook, sheet: Sheet, { top, left, bottom, right }: Area): string {
  const printed = workbook.printedAreas(sheet);
  const isInside = printed.some((name) => {
    const area = readArea(name, bottom);
    return area.top <= top && area.left <= left && area.bottom >= bottom && area.right >= right;
  });
  if (isInside || printed.length === 0) return "";
  return `。注意：这张表只打印 ${printed.join("、")}，写在外面的印不出来；要印，就写在里面，或先在里面 insertRows`;
}
