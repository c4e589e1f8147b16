// Filters, rules and tables around records take in new ones that come right below.
import { type Area, readArea } from "@velmora/documents/workbook/addresses.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { attribute, childElements, type Element, setAttribute } from "@velmora/documents/xml.ts";
import type { NewRows } from "./new-records.ts";

/** Elements of a sheet that apply to an area of cells, and must also apply to new records below it. */
const RULES = new Set(["autoFilter", "conditionalFormatting", "dataValidation", "ignoredError"]);

/** A table that was made with Excel's own function (Ctrl+T). */
export interface OwnTable {
  name: string;
  area: Area;
  root: Element;
}

export function ownTables({ file }: Workbook, sheet: Sheet): (OwnTable & { hasTotals: boolean })[] {
  return file
    .relations(sheet.part)
    .filter(({ kind }) => kind === "table")
    .map(({ target }) => {
      const root = file.xml(target).documentElement!;
      return {
        name: attribute(root, "displayName") ?? "",
        area: readArea(attribute(root, "ref") ?? "A1", 1),
        root,
        hasTotals: Number(attribute(root, "totalsRowCount") ?? 0) > 0,
      };
    });
}

/** Called after the rows below have moved. */
export function growFrames(workbook: Workbook, rows: NewRows): void {
  const { sheet, from, records, filled } = rows;
  if (records === 0) return;
  for (const element of Array.from(sheet.root.getElementsByTagName("*"))) {
    if (RULES.has(element.localName!)) growAttribute(element, rows);
    // Rules of newer versions contain their area as a text, and not as an attribute.
    if (element.localName === "sqref") element.textContent = grow(element.textContent ?? "", rows);
  }
  sheet.touch();
  for (const { area, root, hasTotals } of ownTables(workbook, sheet)) {
    if (area.bottom !== from - 1 || hasTotals || filled.size === 0) continue;
    growAttribute(root, rows);
    for (const filter of childElements(root, "x:autoFilter")) growAttribute(filter, rows);
  }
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
