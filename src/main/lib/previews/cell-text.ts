// Returns the text that a workbook shows in a cell.
import { formatCodeOf, isDateFormat } from "@velmora/shared/utils/workbook-formats.ts";
import { formatMonth, formatNumber } from "./number-format.ts";
import { descendants, joinedText, type OfficePackage, type XmlElement } from "./office-package.ts";

const DAY_MS = 86_400_000;
/** The number of 1 January 1970 in a workbook, which counts days. */
const UNIX_EPOCH_DAY = { from1900: 25_569, from1904: 24_107 };

export async function createCellReader(book: OfficePackage, countsFrom1904: boolean) {
  const strings: string[] = [];
  for await (const item of book.elements("xl/sharedStrings.xml", "si")) strings.push(joinedText(item));
  const styles = await readStyles(book);
  const epochDay = countsFrom1904 ? UNIX_EPOCH_DAY.from1904 : UNIX_EPOCH_DAY.from1900;

  return (cell: XmlElement): string => {
    const { t: type = "n", s: style = "0" } = cell.attributes;
    if (type === "inlineStr") return joinedText(cell);
    const value = descendants(cell, "v")[0]?.text;
    if (!value) return "";
    if (type === "s") return strings[Number(value)] ?? "";
    if (type === "b") return value === "1" ? "TRUE" : "FALSE";
    if (type !== "n") return value;
    const { isDate = false, code = "" } = styles[Number(style)] ?? {};
    const text = isDate ? formatDate(Number(value), epochDay, code) : formatNumber(Number(value), code);
    // Removes rounding errors, such as in the sum of 0.1 and 0.2.
    return text ?? (value.length > 15 && value.includes(".") ? String(Number(Number(value).toPrecision(12))) : value);
  };
}

/** Reads the number format of each cell style. */
async function readStyles(book: OfficePackage): Promise<{ isDate: boolean; code: string }[]> {
  const elements = await book.allElements("xl/styles.xml", "numFmt", "cellXfs");
  const ownFormats = new Map(
    elements
      .filter(({ name }) => name === "numFmt")
      .map(({ attributes }) => [Number.parseInt(attributes.numFmtId ?? "", 10), attributes.formatCode ?? ""]),
  );
  const styles = elements.find(({ name }) => name === "cellXfs")?.children.filter(({ name }) => name === "xf") ?? [];
  return styles.map(({ attributes }) => {
    const code = formatCodeOf(Number(attributes.numFmtId ?? 0), ownFormats);
    return { code, isDate: isDateFormat(code) };
  });
}

function formatDate(serial: number, epochDay: number, code: string): string | undefined {
  const date = new Date(Math.round((serial - epochDay) * DAY_MS));
  const year = date.getUTCFullYear();
  if (!(year >= 1900 && year <= 9999)) return undefined;
  const hasTime = serial - Math.floor(serial) > 0.000001;
  const whole = date
    .toISOString()
    .slice(0, hasTime ? 16 : 10)
    .replace("T", " ");
  return formatMonth(date, code) ?? whole;
}
