// Returns the text that a workbook shows in a cell.
import { formatCodeOf, formatNumber } from "./number-format.ts";
import { descendants, joinedText, type OfficePackage, type XmlElement } from "./office-package.ts";

const BUILT_IN_DATE_FORMATS = [
  [14, 22],
  [27, 36],
  [45, 47],
  [50, 58],
] as const;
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
    const { isDate, code } = styles[Number(style)] ?? { isDate: false, code: "" };
    const text = isDate ? formatDate(Number(value), epochDay) : formatNumber(Number(value), code);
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
  return styles
    .map(({ attributes }) => Number(attributes.numFmtId ?? 0))
    .map((id) => ({
      isDate:
        isDateCode(ownFormats.get(id) ?? "") ||
        BUILT_IN_DATE_FORMATS.some(([first, last]) => id >= first && id <= last),
      code: formatCodeOf(id, ownFormats),
    }));
}

/** Ignores quoted texts, escaped letters, colours and conditions. */
function isDateCode(code: string): boolean {
  return /[ymdhs]/i.test(code.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, ""));
}

function formatDate(serial: number, epochDay: number): string | undefined {
  const date = new Date(Math.round((serial - epochDay) * DAY_MS));
  const year = date.getUTCFullYear();
  if (!(year >= 1900 && year <= 9999)) return undefined;
  const hasTime = serial - Math.floor(serial) > 0.000001;
  return date
    .toISOString()
    .slice(0, hasTime ? 16 : 10)
    .replace("T", " ");
}
