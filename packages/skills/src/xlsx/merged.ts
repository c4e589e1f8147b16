// What merged cells say about each of the rows that they reach over, once these stand alone in another table.
import { readArea } from "@velmora/documents/workbook/addresses.ts";
import type { Cell } from "@velmora/documents/workbook/cells.ts";
import { readAmount, withPlainDigits } from "@velmora/documents/workbook/values.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import type { Column, Table } from "./table.ts";

/** Their numbers hold for each row: prices, shares, codes, and what groups people or days. All others are amounts. */
const HOLDS_FOR_EACH =
  /(?<!总|合同)价格?$|(率|比|比例|占比|折扣|系数|号|码|id)$|(班|班级|组|组别|级别|等级|层|室|房间|宿舍|桌|批次|龄|区)$|(年份|年度|月份|季度|周次)$|^[年月日周季]$/i;

export interface MergedColumn {
  name: string;
  /** The cell that speaks for a row. An amount would be added up several times, and stands only in the first of its rows. */
  cellAt(row: number): Cell | undefined;
  /** Where merged numbers are copied to: only the first row, or each row. Absent if there are none. */
  numbers?: "once" | "each";
}

export function readMerged(workbook: Workbook, table: Table, { name, number }: Column): MergedColumn {
  const { sheet, columns, last } = table;
  const holdsForEach = number === columns[0]!.number || HOLDS_FOR_EACH.test(name.replace(/[（(][^（()）]*[)）]$/, ""));
  const isNumber = (cell: Cell | undefined) => {
    const value = workbook.value(cell);
    if (typeof value === "string") return readAmount(withPlainDigits(value), name) !== undefined;
    return typeof value === "number" && !workbook.isDate(cell);
  };
  const cells = new Map<number, Cell | undefined>();
  let numbers: MergedColumn["numbers"];
  for (const merged of sheet.mergedAreas()) {
    const { top, bottom, left } = readArea(merged, last);
    if (left !== number || bottom === top || bottom < table.first || top > last) continue;
    const cell = sheet.cell(top, number);
    if (isNumber(cell)) numbers = holdsForEach ? "each" : "once";
    const isAmount = isNumber(cell) && !holdsForEach;
    for (let row = top + 1; row <= bottom; row++) cells.set(row, isAmount ? undefined : cell);
  }
  return { name, cellAt: (row) => (cells.has(row) ? cells.get(row) : sheet.cell(row, number)), numbers };
}

/** What whoever adds up the new table has to know. */
export function tellMerged(columns: readonly MergedColumn[]): string[] {
  const named = (kind: MergedColumn["numbers"]) =>
    [...new Set(columns.flatMap(({ name, numbers }) => (numbers === kind ? name : [])))].join("、");
  const [once, each] = [named("once"), named("each")];
  return [
    ...(once ? [`“${once}”里合并单元格的数值只留在它的第一行，不会重复计入`] : []),
    ...(each ? [`“${each}”里合并单元格的数值每行都填了，不要相加`] : []),
  ];
}
