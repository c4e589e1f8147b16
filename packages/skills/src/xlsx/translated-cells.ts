// A translation is mostly wider than the Chinese words for which a cell was made. It must be seen whole all the same.
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { textWidth } from "../shared/text-width.ts";
import { HIGHEST_ROW, PAGE_WIDTH, roomOf, USUAL_HEIGHT } from "./table-look.ts";

const CHINESE = /\p{Script=Han}/u;

/** A long address or code, as somebody fills in where "待补充" stood. */
const ADDRESS = /(?=\S{21})\S*[\d@\\.]\S/;

/** Whether words stand in place of Chinese ones, and no number or day. */
export const isTranslation = (old: string, given: string) =>
  CHINESE.test(old) && !CHINESE.test(given) && /\p{L}/u.test(given) && !given.startsWith("=") && !ADDRESS.test(given);

/** Words that would end at the next cell go on in a new line, and the row gets room for all lines. */
export function fitTranslation(workbook: Workbook, sheet: Sheet, row: number, column: number, old: string): void {
  const { styles } = workbook;
  const cell = sheet.editCell(row, column);
  const text = workbook.text(cell);
  const size = styles.size(cell.style);
  // Widths are those of letters with 11 points.
  const widthOf = (line: string) => (textWidth(line) * size) / 11;
  // Columns are measured by numbers, which are wider than most letters.
  const fits = (line: string, room: number) => widthOf(line) <= room * 1.1;
  if (fits(text, sheet.width(column)) && !text.includes("\n")) return;
  let { width, below, right, isMerged } = roomOf(sheet, row, column);
  if (!styles.isWrapped(cell.style)) {
    const isEnded = isMerged || workbook.text(sheet.cell(row, right + 1)) !== "";
    // What was cut before stays so.
    if (!text.includes("\n") && (!isEnded || !fits(old, width) || fits(text, width))) return;
    cell.style = styles.change(cell.style ?? 0, { wrap: true });
  }
  const longest = Math.max(...text.split(/\s/).map(widthOf));
  if (!isMerged && longest > width) width = widen(sheet, row, column, longest * 1.1 + 1);
  // A cell has some room at its sides.
  const lines = text.split("\n").reduce((sum, line) => sum + countLines(line, width * 0.9, widthOf), 0);
  const { attributes } = sheet.editRow(row);
  const isCut = Number(attributes.ht ?? USUAL_HEIGHT) + below < lines * size * 1.3;
  if (lines > 1 && isCut) attributes.ht = String(Math.min(lines * size * 1.4 + 5 - below, HIGHEST_ROW));
}

/** Words that don't fit go on in the next line, and the longest are torn. */
function countLines(text: string, room: number, widthOf: (text: string) => number): number {
  let lines = 1;
  let used = 0;
  for (const word of text.split(" ")) {
    const width = widthOf(word);
    if (used > 0 && used + width > room) {
      lines++;
      used = 0;
    }
    lines += Math.max(Math.ceil(width / room) - 1, 0);
    used += width + widthOf(" ");
  }
  return lines;
}

/** Chinese fonts have wider numbers, by which columns are measured, so that fewer letters fit on a sheet of paper. */
const SURE_WIDTH = 78;

/** Makes a column wide enough for a word, unless the row's last cell would then leave the printed page. */
function widen(sheet: Sheet, row: number, column: number, width: number): number {
  const own = sheet.width(column);
  const last = Math.max(...sheet.editRow(row).cells.keys());
  const all = Array.from({ length: last }, (_, at) => sheet.width(at + 1)).reduce((sum, one) => sum + one, 0);
  if (all <= PAGE_WIDTH && all - own + width > SURE_WIDTH) return own;
  sheet.setWidth(column, width);
  return width;
}
