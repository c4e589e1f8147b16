// The text of a web page: a line for each paragraph and each row of a table, with a tab between its cells.
import { readEntities } from "./xml-text.ts";

const UNSEEN = /<!--[\s\S]*?-->|<!\[[\s\S]*?\]>|<(style|script|title|xml)\b[\s\S]*?<\/\1>/gi;
const ENDS_LINE = /<(?:br|\/p|\/div|\/h\d|\/li|\/tr)\b[^>]*>/gi;

export function markupText(page: string): string {
  if (!/<\w+[^>]*>/.test(page)) return page;
  const text = page
    .replace(UNSEEN, "")
    .replace(/\s+/g, " ")
    // Paragraphs inside of a cell don't start a new line.
    .replace(/<t[dh]\b[\s\S]*?<\/t[dh]>/gi, (cell) => `${cell.replace(ENDS_LINE, " ")}\t`)
    .replace(ENDS_LINE, "\n")
    .replace(/<[^>]+>/g, "");
  return readEntities(text)
    .split("\n")
    .map((line) => line.replace(/ *\t */g, "\t").trim())
    .filter(Boolean)
    .join("\n");
}
