// Writes a sheet as text for other programs. Numbers stay whole: Excel itself would round them to what their cells show.
import { cellName } from "@velmora/documents/workbook/addresses.ts";
import { shownText } from "@velmora/documents/workbook/cell-value.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { nameSome } from "./insert-rows.ts";

/** The formats of numbers that identify something, such as "0001". */
const PADDED = /^0[0-]+$/;
/**
 * Excel takes these for numbers, dates and formulas when it opens the file: "001", "110101199001011234", "3-1", "=1+1". But in
 * "18-25", there is no month.
 */
const TAKEN_OTHERWISE = /^(0\d+|\d{16,}|(?=.*\b(0?[1-9]|1[0-2])\b)\d\d?[-/]\d\d?|=.*)$/s;

export function writeCsv(workbook: Workbook, sheet: Sheet): { text: string; rows: number; note: string } {
  const { bottom, right } = sheet.used ?? { bottom: 0, right: 0 };
  const changing: string[] = [];
  const fieldAt = (row: number, column: number) => {
    const cell = sheet.cell(row, column);
    const value = workbook.value(cell);
    const format = workbook.styles.numberFormat(cell?.style);
    const isPadded = typeof value === "number" && PADDED.test(format);
    const text = isPadded ? shownText(value, format, workbook.from1904) : workbook.text(cell);
    if ((isPadded || typeof value === "string") && TAKEN_OTHERWISE.test(text)) changing.push(cellName(row, column));
    return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
  };
  const lines = Array.from({ length: bottom }, (_, above) =>
    Array.from({ length: right }, (_, before) => fieldAt(above + 1, before + 1)).join(","),
  );
  const note =
    changing.length > 0
      ? `。注意：用 Excel 直接打开时，${nameSome(changing)} 会变样（长号码丢掉末几位，开头的 0 不见，3-1 之类的成了日期，= 开头的文字成了公式），文件里是完整的；给人看就用 .xlsx`
      : "";
  // The first sign tells Excel that the text is Unicode. It would show Chinese as rubbish.
  return { text: `\ufeff${lines.map((line) => `${line}\r\n`).join("")}`, rows: bottom, note };
}
