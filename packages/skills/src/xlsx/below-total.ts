// Whoever adds a record mostly writes it below the last row. If that is the total, no sum includes the record.
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import { readMoment } from "@velmora/documents/workbook/values.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { isEmptyRow, rowTexts } from "./new-records.ts";
import type { Scalar } from "./operations/operation.ts";
import { isBelowData, isTotal } from "./table.ts";

/** What stands at a total without being a record, such as "已付", "余款", "其中" and "目标". */
export const SETTLEMENT =
  /^([已未待应实][付收报退补]|预付|[定订]金|[余尾]款|[余差]额|[结剩]余|期[初末]|[去上]年|上[月期]|税[额金率]|增值税|折[扣后]|优惠|抵扣|抹零|减|加[:：]|其中|电话(?!费)|联系|附件|大写|平均|最[大高小低]|[同环]比|增长|占比|完成率|差异|超支|总[额价数金费花支收成])|(目标|计划|预算|结余|净额|毛利|含税金额|汇率|均价?|[人件笔单户天]数)$/;
/** Also "3月9日" and "约3万", which are told by themselves. */
const AMOUNT_OR_DAY = /^[约¥￥$]?\s*[-−+]?\d/;

/**
 * Returns the total below or over which these rows are written as records, and the row before which they belong. Called
 * before they are written.
 */
export function findTotalPassed(
  workbook: Workbook,
  sheet: Sheet,
  { top, left }: { top: number; left: number },
  rows: readonly (readonly Scalar[])[],
  isInserted: boolean,
): { total: number; before: number } | undefined {
  const begin = sheet.used?.top ?? 1;
  // Whoever writes the whole table anew means it.
  if (top <= begin) return undefined;
  const isSum = (row: number) => isTotal(rowTexts(workbook, sheet, row));
  const isOther = (row: number) => isEmptyRow(sheet, row) || isBelowData(rowTexts(workbook, sheet, row));
  /** Whether the values replace the word "合计" by another one. */
  const replaces = (row: number, values: readonly Scalar[]) => {
    const kept = [...(sheet.rows.get(row)?.cells ?? [])].filter(([column]) => (values[column - left] ?? null) === null);
    return isSum(row) && !isTotal(kept.map(([, cell]) => workbook.text(cell).replace(/\s/g, "")));
  };
  const over = isInserted ? -1 : rows.findIndex((values, index) => replaces(top + index, values));
  // What is written apart from the list, or stood there before, is something else.
  if (!isInserted && over < 0 && (isEmptyRow(sheet, top - 1) || !isEmptyRow(sheet, top))) return undefined;
  let total = over >= 0 ? top + over : top - 1;
  // Below the total there may be notes already.
  while (total > begin && !isSum(total) && isOther(total)) total--;
  let last = total - 1;
  while (last > begin && isEmptyRow(sheet, last)) last--;
  // Where parts of the list have their own sums, nobody knows to which one the record belongs.
  if (last <= begin || !isSum(total) || isOther(last)) return undefined;
  // With a total further above, each part of the list has its own, and a new part may begin here.
  for (let row = begin; row < last; row++) if (isSum(row)) return undefined;
  const given = rows.slice(Math.max(over, 0));
  const hasTotal = given.some((row) => isBelowData(row.map((value) => String(value ?? "").replace(/\s/g, ""))));
  // A formula among them, as below "运费", shows that they carry the total on.
  const areRecords = given
    .filter((row) => row.some((value) => (value ?? "") !== ""))
    .every((row) => isLike(workbook, sheet, last, left, row));
  return hasTotal || !areRecords ? undefined : { total, before: last + 1 };
}

/** Whether the values are of the same kinds as those of the record in this row, and about as many. */
function isLike(workbook: Workbook, sheet: Sheet, record: number, left: number, values: readonly Scalar[]): boolean {
  const filled = values.flatMap((value, at) => ((value ?? "") === "" ? [] : [{ value, column: left + at }]));
  const own = [...(sheet.rows.get(record)?.cells ?? [])].filter(([, cell]) => workbook.value(cell) !== undefined);
  const numeric = own.filter(([, cell]) => typeof workbook.value(cell) === "number").map(([column]) => column);
  const numbers = filled.filter(({ value, column }) => numeric.includes(column) && !String(value).startsWith("="));
  const isDay = (column: number) => workbook.isDate(sheet.cell(record, column));
  // In a column for the state, "已付" belongs to a record.
  const isState = (column: number) =>
    [...sheet.rows].some(([row, { cells }]) => row <= record && SETTLEMENT.test(workbook.text(cells.get(column))));
  return (
    filled.length >= Math.min(2, own.length) &&
    filled.length * 2 > own.length &&
    !filled.some(({ value, column }) => typeof value === "string" && SETTLEMENT.test(value) && !isState(column)) &&
    // A total at the top has only names above it, and no numbers.
    numbers.length > 0 &&
    numbers.every(
      ({ value, column }) => AMOUNT_OR_DAY.test(String(value)) && (isDay(column) || !readMoment(String(value))),
    )
  );
}
