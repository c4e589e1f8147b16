// Agents write a total that ends a row too early, such as =SUM(D2:D3) with records down to D4. Its result looks right.
import { cellName, columnNumber } from "@velmora/documents/workbook/addresses.ts";
import { shiftFormula } from "@velmora/documents/workbook/formula-text.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { SETTLEMENT } from "../shared/below-total.ts";
import { rowTexts } from "./new-records.ts";
import { isBelowData, isTotal } from "./table.ts";

const SUM = /^SUM\(([A-Z]+)(\d+):([A-Z]+)(\d+)\)$/i;

/** Returns the first cell that the total in this cell leaves out, if all down to it are like the last one that it includes. */
export function findLeftOut(workbook: Workbook, sheet: Sheet, row: number, column: number): string | undefined {
  const [, from = "", , to = "", end] = SUM.exec(sheet.cell(row, column)?.formula?.replaceAll("$", "") ?? "") ?? [];
  const last = Number(end);
  const isOwn = [from, to].every((name) => name && columnNumber(name) === column);
  if (!isOwn || last >= row - 1) return undefined;
  const names = rowTexts(workbook, sheet, row);
  // "合计（未税）" and "合计（1-6月）" leave something out on purpose. "合计（万元）" doesn't.
  if (!isTotal(names) || names.some((name) => /[不未除]|[（(](?!.*元)/.test(name))) return undefined;
  const formula = sheet.cell(last, column)?.formula;
  for (let next = last + 1; next < row; next++) {
    const cell = sheet.cell(next, column);
    const isLike = cell?.formula === (formula && shiftFormula(formula, next - last, 0));
    const texts = rowTexts(workbook, sheet, next);
    const isOther = isBelowData(texts) || texts.some((text) => SETTLEMENT.test(text));
    if (!isLike || isOther || typeof workbook.value(cell) !== "number") return undefined;
  }
  return cellName(last + 1, column);
}
