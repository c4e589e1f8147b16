// The text of a web page: a line for each paragraph and each row of a table, with a tab between its cells.
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { joinLines } from "./lines.ts";
import { isMarkupTable, parseMarkupTable } from "./markup-table.ts";
import { savedPage } from "./saved-page.ts";
import { readEntities } from "./xml-text.ts";

const UNSEEN = /<!--[\s\S]*?-->|<!\[[\s\S]*?\]>|<(style|script|title|xml)\b[\s\S]*?<\/\1>/gi;
const ENDS_LINE = /<(?:br|\/p|\/div|\/h\d|\/li|\/tr|\/td|\/th)\b[^>]*>/gi;
/** Tables that contain other tables are only used for the layout of the page. */
const INNERMOST_TABLE = /<table\b(?:(?!<table\b)[\s\S])*?<\/table>/gi;

export function markupText(source: string): string {
  const page = savedPage(source) ?? source;
  if (!/<\w+[^>]*>/.test(page)) return page;
  // This is a workbook in the XML format of Excel 2003.
  if (/<(?:\w+:)?Workbook\b/.test(page) && isMarkupTable(page)) return tableText(page);
  const text = page
    .replace(UNSEEN, "")
    .replace(INNERMOST_TABLE, (table) =>
      escapeMarkup(tableText(table)).replace(/.+/g, (row) => `<p>${row.replaceAll("\t", "&#9;")}</p>`),
    )
    .replace(/\s+/g, " ")
    .replace(ENDS_LINE, "\n")
    .replace(/<[^>]+>/g, "");
  return readEntities(text)
    .split("\n")
    .map((line) => line.replace(/^ +|\s+$/g, ""))
    .filter(Boolean)
    .join("\n");
}

const tableText = (table: string) =>
  parseMarkupTable(table)
    .map((row) => row.map(joinLines).join("\t"))
    .join("\n");
