// Filters, rules and tables around records take in new ones that come right below.
import { areaName, readArea } from "@velmora/documents/workbook/addresses.ts";
import { ownTables } from "@velmora/documents/workbook/own-tables.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { attribute, type Element, setAttribute } from "@velmora/documents/xml.ts";
import type { NewRows } from "./new-records.ts";
import { setArea } from "./own-columns.ts";

/** Elements of a sheet that apply to an area of cells, and must also apply to new records below it. */
const RULES = new Set(["autoFilter", "conditionalFormatting", "dataValidation", "ignoredError"]);

/**
 * Called after the rows below have moved. What cells allow only grows into the first `free` of the records: the next row of a
 * form has a field of its own.
 */
export function growFrames(workbook: Workbook, rows: NewRows, free = rows.records): void {
  const { sheet, records, filled } = rows;
  for (const table of ownTables(workbook)) {
    if (table.sheet !== sheet) continue;
    // If there is a total, the new rows came in above it, and the area has moved with it.
    if (table.hasTotals) setArea(table, table.area);
    else if (filled.size > 0) setArea(table, readArea(grow(areaName(table.area), rows), 1));
  }
  if (records === 0) return;
  for (const element of Array.from(sheet.root.getElementsByTagName("*"))) {
    const isChoice = [element, element.parentNode].some((part) => part?.localName === "dataValidation");
    const grown = isChoice ? { ...rows, records: free } : rows;
    if (grown.records === 0) continue;
    if (RULES.has(element.localName!)) growAttribute(element, grown);
    // Rules of newer versions contain their area as a text, and not as an attribute.
    if (element.localName === "sqref") element.textContent = grow(element.textContent ?? "", grown);
  }
  sheet.touch();
}

function growAttribute(element: Element, rows: NewRows): void {
  for (const name of ["ref", "sqref"]) {
    const areas = attribute(element, name);
    if (areas) setAttribute(element, name, grow(areas, rows));
  }
}

function grow(areas: string, { from, records, columns }: NewRows): string {
  return areas.replace(/([A-Z]+)(\d+)(?::([A-Z]+)(\d+))?/g, (all, left, top, right = left, bottom = top) => {
    const { left: first, right: last } = readArea(all, 1);
    const isApart = columns && (first > columns.right || last < columns.left);
    return Number(bottom) === from - 1 && !isApart ? `${left}${top}:${right}${from - 1 + records}` : all;
  });
}
