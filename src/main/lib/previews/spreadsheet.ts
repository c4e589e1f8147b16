// Shows the first rows of a workbook as tables.
import { createCellReader } from "./cell-text.ts";
import { element, emptyNote, type OfficeContent, officeFrame, textElement } from "./office-html.ts";
import { type OfficePackage, targetOf, type XmlElement } from "./office-package.ts";

const WORKBOOK = "xl/workbook.xml";
const MAX_SHEETS = 8;
const MAX_ROWS = 200;
const MAX_COLUMNS = 40;

interface Sheet {
  name: string;
  rows: string[][];
  hasMoreRows: boolean;
  hasMoreColumns: boolean;
}

export async function convertSpreadsheet(book: OfficePackage, title: string): Promise<OfficeContent> {
  if (!book.has(WORKBOOK)) throw new Error("Invalid XLSX: workbook.xml missing");
  const relationships = await book.relationships(WORKBOOK);
  const elements = await book.allElements(WORKBOOK, "workbookPr", "sheet");
  const isHidden = ({ attributes }: XmlElement) => /hidden$/i.test(attributes.state ?? "");
  // Hidden sheets often hold lists and helpers. What a person sees in the workbook comes first.
  const listed = elements
    .filter(({ name }) => name === "sheet")
    .sort((a, b) => Number(isHidden(a)) - Number(isHidden(b)));
  const countsFrom1904 = elements.some(({ attributes }) => ["1", "true"].includes(attributes.date1904 ?? ""));
  const readCell = await createCellReader(book, countsFrom1904);

  const sheets: Sheet[] = [];
  for (const [index, sheet] of listed.slice(0, MAX_SHEETS).entries()) {
    const part = targetOf(sheet, relationships);
    const name = `${sheet.attributes.name || `Sheet ${index + 1}`}${isHidden(sheet) ? "（已隐藏）" : ""}`;
    if (part && book.has(part)) sheets.push(await readSheet(name, book.elements(part, "row"), readCell));
  }
  if (sheets.length === 0) throw new Error("Invalid XLSX: no worksheet data resolved");

  const notices = [
    listed.length > MAX_SHEETS ? `仅显示前 ${MAX_SHEETS} 个工作表` : "",
    sheets.some((sheet) => sheet.hasMoreRows) ? `每个工作表最多显示 ${MAX_ROWS} 行` : "",
    sheets.some((sheet) => sheet.hasMoreColumns) ? `每行最多显示 ${MAX_COLUMNS} 列` : "",
    book.names.some((name) => /^xl\/charts\/chart[^/]*\.xml$/.test(name)) ? "不显示图表" : "",
  ].filter(Boolean);
  const sections = sheets.map(({ name, rows }) =>
    element("section", textElement("h3", name) + table(rows), "office-sheet"),
  );
  const lines = sheets.flatMap(({ name, rows }) => [`[${name}]`, ...rows.map((row) => row.join("\t"))]);
  return {
    kind: "spreadsheet",
    html: officeFrame("spreadsheet", title, notices, sections.join("")),
    text: lines.join("\n").trim(),
  };
}

/** Empty rows are left out and don't count for the limit. */
async function readSheet(
  name: string,
  rows: AsyncIterable<XmlElement>,
  readCell: (cell: XmlElement) => string,
): Promise<Sheet> {
  const sheet: Sheet = { name, rows: [], hasMoreRows: false, hasMoreColumns: false };
  for await (const row of rows) {
    if (sheet.rows.length === MAX_ROWS) return { ...sheet, hasMoreRows: true };
    const values: string[] = [];
    let column = -1;
    for (const cell of row.children.filter((child) => child.name === "c")) {
      // Some programs only write a cell's position if it doesn't follow the previous cell.
      column = columnOf(cell.attributes.r) ?? column + 1;
      if (column < MAX_COLUMNS) values[column] = readCell(cell);
      else sheet.hasMoreColumns = true;
    }
    const kept = Array.from(values.slice(0, values.findLastIndex(Boolean) + 1), (value) => value ?? "");
    if (kept.some((value) => value.trim())) sheet.rows.push(kept);
  }
  return sheet;
}

function table(rows: string[][]): string {
  if (rows.length === 0) return emptyNote("这个工作表没有可预览的数据");
  const columns = Array.from({ length: Math.max(...rows.map((row) => row.length)) }, (_, column) => column);
  const head = ["", ...columns.map(lettersOf)].map((letters) => element("th", letters));
  const body = rows.map((row, index) => {
    const cells = columns.map((column) => textElement("td", row[column] ?? ""));
    return element("tr", element("th", String(index + 1), "office-row-heading") + cells.join(""));
  });
  const content = element("thead", element("tr", head.join(""))) + element("tbody", body.join(""));
  return element("div", element("table", content), "office-table-wrap");
}

/** "A1" is in column 0, and "AA1" in column 26. */
function columnOf(reference = ""): number | undefined {
  const letters = /[A-Z]+/.exec(reference.toUpperCase())?.[0];
  return letters ? [...letters].reduce((number, letter) => number * 26 + letter.charCodeAt(0) - 64, 0) - 1 : undefined;
}

function lettersOf(column: number): string {
  return (column >= 26 ? lettersOf(Math.floor(column / 26) - 1) : "") + String.fromCharCode(65 + (column % 26));
}
