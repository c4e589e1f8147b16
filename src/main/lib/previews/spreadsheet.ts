// Shows the first rows of a workbook as tables.
import type { OfficePackage } from "@velmora/documents/office-package.ts";
import { columnName } from "@velmora/documents/workbook/addresses.ts";
import { readSheets, type ShownRow, type ShownSheet } from "@velmora/documents/workbook/shown-sheets.ts";
import { element, emptyNote, escapeText, type OfficeContent, officeFrame, textElement } from "./office-html.ts";

const MAX_SHEETS = 8;
const MAX_ROWS = 200;
const MAX_COLUMNS = 40;
/** A longer text without others in its row is mostly a title or a remark. It reaches over the empty cells beside it. */
const LONGEST_IN_CELL = 20;

interface Beginning {
  rows: ShownRow[];
  hasMoreRows: boolean;
  hasMoreColumns: boolean;
}

export async function convertSpreadsheet(book: OfficePackage, title: string): Promise<OfficeContent> {
  // Hidden sheets often hold lists and helpers. What a person sees in the workbook comes first.
  const listed = (await readSheets(book, MAX_ROWS)).sort((a, b) => Number(a.isHidden) - Number(b.isHidden));
  const sheets: (Beginning & { name: string; notes: string[] })[] = [];
  for (const [index, sheet] of listed.slice(0, MAX_SHEETS).entries()) {
    const name = `${sheet.name || `Sheet ${index + 1}`}${sheet.isHidden ? "（已隐藏）" : ""}`;
    sheets.push({ name, ...(await readBeginning(sheet)), notes: await sheet.notes() });
  }
  if (sheets.length === 0) throw new Error("Invalid XLSX: no worksheet data resolved");

  const notices = [
    listed.length > MAX_SHEETS ? `仅显示前 ${MAX_SHEETS} 个工作表` : "",
    sheets.some((sheet) => sheet.hasMoreRows) ? `每个工作表最多显示 ${MAX_ROWS} 行` : "",
    sheets.some((sheet) => sheet.hasMoreColumns) ? `每行最多显示 ${MAX_COLUMNS} 列` : "",
    book.names.some((name) => /^xl\/charts\/chart[^/]*\.xml$/.test(name)) ? "不显示图表" : "",
  ].filter(Boolean);
  const sections = sheets.map(({ name, rows, notes }, index) => {
    const below = notes.map((note) => textElement("p", note)).join("");
    const heading = `<h3 id="sheet-${index}">${escapeText(name)}</h3>`;
    return element("section", heading + table(rows) + below, "office-sheet");
  });
  const links = sheets.map(({ name }, index) => `<a href="#sheet-${index}">${escapeText(name)}</a>`).join("");
  const list = sheets.length > 1 ? element("nav", links, "office-sheet-names") : "";
  const lines = sheets.flatMap(({ name, rows, notes }) => [
    `[${name}]`,
    ...rows.map(({ texts }) => texts.join("\t")),
    ...notes,
  ]);
  return {
    kind: "spreadsheet",
    html: officeFrame("spreadsheet", title, notices, list + sections.join("")),
    text: lines.join("\n").trim(),
  };
}

/** Empty rows are left out and don't count for the limit. The others keep their numbers. */
async function readBeginning(sheet: ShownSheet): Promise<Beginning> {
  const rows: ShownRow[] = [];
  let hasMoreColumns = false;
  for await (const { number, texts } of sheet.rows()) {
    if (rows.length === MAX_ROWS) return { rows, hasMoreRows: true, hasMoreColumns };
    hasMoreColumns ||= texts.length > MAX_COLUMNS;
    const shown = texts.slice(0, MAX_COLUMNS);
    if (!shown.some((text) => text.trim())) continue;
    rows.push({ number, texts: shown.slice(0, shown.findLastIndex(Boolean) + 1) });
  }
  return { rows, hasMoreRows: false, hasMoreColumns };
}

function table(rows: ShownRow[]): string {
  if (rows.length === 0) return emptyNote("这个工作表没有可预览的数据");
  const columns = Array.from({ length: Math.max(...rows.map(({ texts }) => texts.length)) }, (_, column) => column);
  const head = ["", ...columns.map((column) => columnName(column + 1))].map((letters) => element("th", letters));
  const body = rows.map(({ number, texts }) => {
    const first = texts.findIndex(Boolean);
    const spans = first === texts.length - 1 && texts[first]!.length > LONGEST_IN_CELL;
    const cells = columns.slice(0, spans ? first : undefined).map((column) => textElement("td", texts[column] ?? ""));
    if (spans) cells.push(`<td colspan="${columns.length - first}">${escapeText(texts[first]!)}</td>`);
    return element("tr", element("th", String(number), "office-row-heading") + cells.join(""));
  });
  const content = element("thead", element("tr", head.join(""))) + element("tbody", body.join(""));
  return element("div", element("table", content), "office-table-wrap");
}
