// Tables that web systems export as pages, or as the XML of Excel 2003, and call ".xls".
import { readEntities } from "./xml-text.ts";

export function isMarkupTable(text: string): boolean {
  return /^\s*</.test(text) && /<(?:\w+:)?(?:table|worksheet)\b/i.test(text);
}

const IGNORED = /<!--[\s\S]*?-->|<(style|script|title)\b[\s\S]*?<\/\1>/gi;
const PARTS = /<(\/?)(?:\w+:)?(\w+)([^>]*)>|[^<]+/g;

/** Matches a date in the XML format of Excel 2003. The time is only kept if it isn't midnight. */
const DAY = /^(\d{4}-\d\d-\d\d)T(?:00:00:00|(\d\d:\d\d:\d\d))\.000$/;

/** All tables of the text below each other. What a cell reaches over stays empty. */
export function parseMarkupTable(text: string): string[][] {
  const rows: string[][] = [];
  /** The last row that a cell further up reaches into, by its column. */
  const taken: number[] = [];
  let column = -1;
  let isInCell = false;
  for (const [part, end = "", name = "", attributes = ""] of text.replace(IGNORED, "").matchAll(PARTS)) {
    const number = (pattern: RegExp) => Number(pattern.exec(attributes)?.[1] ?? 0);
    const row = rows.at(-1);
    if (/^(tr|row)$/i.test(name)) {
      if (!end) rows.push([]);
      column = -1;
      isInCell = false;
    } else if (/^(td|th|cell)$/i.test(name)) {
      isInCell = !end && row !== undefined;
      if (!isInCell) continue;
      const place = number(/ss:Index="(\d+)"/);
      column = place > 0 ? place - 1 : column + 1;
      while ((taken[column] ?? -1) >= rows.length - 1) column++;
      const right = column + Math.max(number(/colspan=["']?(\d+)/i), number(/ss:MergeAcross="(\d+)"/) + 1) - 1;
      const below = Math.max(number(/rowspan=["']?(\d+)/i), number(/ss:MergeDown="(\d+)"/) + 1) - 1;
      for (let at = column; at <= right; at++) taken[at] = rows.length - 1 + below;
      row![column] = "";
    } else if (isInCell && !name) row![column] += part.replace(/\s+/g, " ");
    else if (isInCell && (end ? /^(p|div|li)$/i : /^br$/i).test(name)) row![column] += "\n";
  }
  return rows
    .map((row) =>
      Array.from(row, (cell) =>
        readEntities(cell ?? "")
          .trim()
          .replace(DAY, "$1 $2")
          .trim(),
      ),
    )
    .filter((row) => row.some(Boolean));
}
