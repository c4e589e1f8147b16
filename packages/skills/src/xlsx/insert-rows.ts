// Inserts rows into a sheet, and adjusts everything that refers to the rows below: formulas, names, charts, rules and
// merged cells.
import { cellName } from "@velmora/documents/workbook/addresses.ts";
import { moveRows } from "@velmora/documents/workbook/formula-text.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { attribute, descendants, type Element, setAttribute } from "@velmora/documents/xml.ts";
import { growFrames } from "./growing-frames.ts";
import { Followers, type NewRows } from "./new-records.ts";
import { keepPivotsWhole } from "./pivots.ts";

const EXAMPLES = 5;

/** New rows are formatted like the row above them or, directly below the column names, like the row below. */
export function insertRows(workbook: Workbook, rows: NewRows): string {
  const { sheet, from, moved } = rows;
  keepPivotsWhole(workbook, sheet, ({ top, bottom }) => top < from && bottom >= from);
  const followers = new Followers(workbook, rows);
  const { model } = followers;
  const look = sheet.rows.get(model ?? 0);
  followers.write();
  moveFrame(workbook, sheet, from, moved);
  moveCells(sheet, from, moved);
  for (let row = from; look && row < from + moved; row++) {
    const cells = [...look.cells].map(([column, { style }]) => [column, { style }] as const);
    // A filter may have hidden the row above.
    const { r: _, spans: __, hidden: ___, ...attributes } = look.attributes;
    sheet.rows.set(row, { attributes, cells: new Map(cells) });
  }
  sheet.touch();
  if (model !== from) growFrames(workbook, rows);
  const { grown, missed, totals } = followers;
  return [
    `在 ${sheet.name} 第 ${from} 行前插入 ${moved} 行`,
    totals.size > 0 ? "，合计已经包含新行" : "",
    grown.size > 0 ? `。引用整列数据的 ${nameSome(grown)} 已延长到新行` : "",
    missed.size > 0 ? `。注意：${nameSome(missed)} 引用的区域只到新行旁边，不含新行` : "",
  ].join("");
}

export function nameSome(places: Iterable<string>): string {
  const all = [...places];
  return all.slice(0, EXAMPLES).join("、") + (all.length > EXAMPLES ? ` 等 ${all.length} 处` : "");
}

function moveCells(sheet: Sheet, from: number, count: number): void {
  const rows = [...sheet.rows].sort(([one], [other]) => one - other);
  sheet.rows.clear();
  for (const [row, entry] of rows) {
    sheet.rows.set(row >= from ? row + count : row, entry);
    for (const { formulaDetails: details } of entry.cells.values())
      for (const name of ["ref", "r1", "r2"]) if (details?.[name]) details[name] = moveRows(details[name], from, count);
  }
}

/** Adjusts everything else in a sheet that contains the addresses of cells. */
function moveFrame({ file, printedHeads }: Workbook, sheet: Sheet, from: number, count: number): void {
  const head = printedHeads.get(sheet);
  if (head && head >= from) printedHeads.set(sheet, head + count);
  const move = (element: Element) => {
    for (const name of ["ref", "sqref", "activeCell"]) {
      const areas = attribute(element, name);
      if (areas) setAttribute(element, name, moveRows(areas, from, count));
    }
  };
  const all = (root: Element) => [root, ...Array.from(root.getElementsByTagName("*"))];
  for (const element of all(sheet.root)) {
    move(element);
    if (element.localName === "pane") keepFrozen(element, from, count);
    if (element.localName === "sqref") element.textContent = moveRows(element.textContent ?? "", from, count);
    const id = Number(attribute(element, "id"));
    if (element.localName === "brk" && id >= from - 1 && element.parentNode?.nodeName.endsWith("rowBreaks"))
      setAttribute(element, "id", id + count);
  }
  for (const { kind, target } of file.relations(sheet.part)) {
    if (["table", "comments", "threadedComment", "pivotTable"].includes(kind))
      all(file.xml(target).documentElement!).forEach(move);
    // Rows are counted from 0 here.
    const moved = (row: number) => (row >= from - 1 ? row + count : row);
    if (kind === "drawing")
      for (const row of descendants(file.xml(target), "xdr:row"))
        row.textContent = String(moved(Number(row.textContent)));
    if (kind === "vmlDrawing") {
      const xml = file.text(target).replace(/<x:Row>(\d+)</g, (_, row: string) => `<x:Row>${moved(Number(row))}<`);
      file.write(target, xml);
    }
  }
}

/** If rows were always visible, such as the column names, they still are when rows are inserted above them. */
function keepFrozen(pane: Element, from: number, count: number): void {
  const rows = Number(attribute(pane, "ySplit") ?? 0);
  if (!attribute(pane, "state")?.startsWith("frozen") || from > rows) return;
  setAttribute(pane, "ySplit", rows + count);
  setAttribute(pane, "topLeftCell", moveRows(attribute(pane, "topLeftCell") ?? cellName(rows + 1, 1), from, count));
}
