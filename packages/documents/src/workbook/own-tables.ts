// Tables that people have made with Excel's own function (Ctrl+T). They have a name, and so have their columns.
import { attribute, child, childElements, type Element } from "../xml.ts";
import { type Area, readArea } from "./addresses.ts";
import type { Sheet } from "./sheet.ts";
import { decodeEscapes } from "./texts.ts";
import type { Workbook } from "./workbook.ts";

export interface OwnTable {
  name: string;
  sheet: Sheet;
  area: Area;
  columns: string[];
  hasHeader: boolean;
  hasTotals: boolean;
  root: Element;
}

export function ownTables({ file, sheets }: Workbook): OwnTable[] {
  return sheets.flatMap((sheet) =>
    file
      .relations(sheet.part)
      .filter(({ kind, target }) => kind === "table" && file.has(target))
      .map(({ target }) => readTable(file.xml(target).documentElement!, sheet)),
  );
}

function readTable(root: Element, sheet: Sheet): OwnTable {
  return {
    name: attribute(root, "displayName") ?? "",
    sheet,
    area: readArea(attribute(root, "ref") ?? "A1", 1),
    columns: childElements(child(root, "x:tableColumns"), "x:tableColumn").map((entry) =>
      decodeEscapes(attribute(entry, "name") ?? ""),
    ),
    hasHeader: attribute(root, "headerRowCount") !== "0",
    hasTotals: Number(attribute(root, "totalsRowCount") ?? 0) > 0,
    root,
  };
}
