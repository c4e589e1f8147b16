// Changes in how a workbook is made up: rows that come in between, and sheets that are renamed, hidden or deleted. Formulas,
// names, charts and merged cells follow.
import { Problem } from "../shared/commands.ts";
import { attribute, child, childElements, descendants, type Element, setAttribute } from "../shared/xml.ts";
import { cellName, shiftFormula } from "./addresses.ts";
import {
  changeAreas,
  type FormulaPlace,
  formulaPlaces,
  moveRows,
  namesSheet,
  renameInFormula,
} from "./formula-places.ts";
import type { Sheet } from "./sheet.ts";
import type { Workbook } from "./workbook.ts";

const EXAMPLES = 5;

/** The new rows look like the one above them. */
export function insertRows(workbook: Workbook, sheet: Sheet, from: number, count: number): string {
  const places = formulaPlaces(workbook);
  const rowsOf = (area: string) => area.match(/\d+/g)?.map(Number) ?? [];
  // A total right below the new rows takes them in, and with it all that names the same rows, as a chart does.
  const totalled = new Set<number>();
  for (const { text, sheet: own, row } of places)
    if (own === sheet && row === from)
      changeAreas(text, sheet.name, own.name, (area) => {
        const [top = 0, bottom = 0] = rowsOf(area);
        if (bottom === from - 1 && top < bottom) totalled.add(top);
        return area;
      });
  const beside = new Set<string>();
  for (const place of places) {
    const changed = changeAreas(place.text, sheet.name, place.sheet?.name, (area) => {
      const [top = 0, bottom = 0] = rowsOf(area);
      const isTotalled = bottom === from - 1 && totalled.has(top);
      if (!isTotalled && top < bottom && (bottom === from - 1 || top === from)) beside.add(nameOf(place));
      return moveRows(area, isTotalled ? bottom : from, count);
    });
    if (changed !== place.text) place.write(changed);
  }
  moveFrame(workbook, sheet, from, count);
  /** As it is called once the rows are there. */
  function nameOf({ kind, sheet: own, row, column }: FormulaPlace): string {
    if (!row || !column) return kind;
    return `${own!.name}!${cellName(own === sheet && row >= from ? row + count : row, column)}`;
  }

  const rows = [...sheet.rows].sort(([one], [other]) => one - other);
  const above = sheet.rows.get(from - 1);
  sheet.rows.clear();
  for (const [row, entry] of rows) {
    sheet.rows.set(row >= from ? row + count : row, entry);
    for (const { formulaDetails: details } of entry.cells.values())
      for (const name of ["ref", "r1", "r2"]) if (details?.[name]) details[name] = moveRows(details[name], from, count);
  }
  for (let row = from; above && row < from + count; row++) {
    const cells = [...above.cells].map(([column, { style }]) => [column, { style }] as const);
    const { r: _, spans: __, ...attributes } = above.attributes;
    sheet.rows.set(row, { attributes, cells: new Map(cells) });
  }
  sheet.touch();
  const total = totalled.size > 0 ? "，紧接着的合计已经包含新行" : "";
  const named = [...beside].slice(0, EXAMPLES).join("、") + (beside.size > EXAMPLES ? " 等" : "");
  const missed = beside.size > 0 ? `。注意：${named} 引用的区域只到新行旁边，不含新行` : "";
  return `在 ${sheet.name} 第 ${from} 行前插入 ${count} 行${total}${missed}`;
}

/** For columns that say the same formula in each row around the new ones: how it reads in a row. */
export function formulasAround(sheet: Sheet, from: number, count: number): Map<number, (row: number) => string> {
  const found = new Map<number, (row: number) => string>();
  const [above, below] = [from - 1, from + count];
  const pairs = [
    [above, above - 1],
    [above, below],
    [below, below + 1],
  ] as const;
  for (const [one, other] of pairs)
    for (const [column, { formula, formulaDetails }] of sheet.rows.get(one)?.cells ?? []) {
      if (!formula || formulaDetails?.t || found.has(column)) continue;
      const formulaAt = (row: number) => shiftFormula(formula, row - one, 0);
      if (sheet.cell(other, column)?.formula === formulaAt(other)) found.set(column, formulaAt);
    }
  return found;
}

/** What lies around the cells and names them by their places. */
function moveFrame({ file }: Workbook, sheet: Sheet, from: number, count: number): void {
  const move = (element: Element) => {
    for (const name of ["ref", "sqref"]) {
      const areas = attribute(element, name);
      if (areas) setAttribute(element, name, moveRows(areas, from, count));
    }
  };
  const all = (root: Element) => [root, ...Array.from(root.getElementsByTagName("*"))];
  for (const element of all(sheet.root)) {
    move(element);
    if (element.localName === "sqref") element.textContent = moveRows(element.textContent ?? "", from, count);
    const id = Number(attribute(element, "id"));
    if (element.localName === "brk" && id >= from - 1 && element.parentNode?.nodeName.endsWith("rowBreaks"))
      setAttribute(element, "id", id + count);
  }
  for (const { kind, target } of file.relations(sheet.part)) {
    if (["table", "comments", "threadedComment"].includes(kind)) all(file.xml(target).documentElement!).forEach(move);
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

export function renameSheet(workbook: Workbook, sheet: Sheet, name: string): string {
  const before = sheet.name;
  workbook.checkSheetName(name, sheet);
  for (const place of formulaPlaces(workbook)) {
    const changed = renameInFormula(place.text, before, name);
    if (changed !== place.text) place.write(changed);
  }
  for (const part of workbook.file.list(/^xl\/pivotCache\/pivotCacheDefinition\d+\.xml$/))
    for (const source of descendants(workbook.file.xml(part), "x:worksheetSource"))
      if (attribute(source, "sheet") === before) setAttribute(source, "sheet", name);
  setAttribute(workbook.entry(sheet), "name", name);
  sheet.name = name;
  return `工作表“${before}”改名为“${name}”，引用它的公式和图表已跟着改`;
}

export function hideSheet(workbook: Workbook, sheet: Sheet, isHidden: boolean): string {
  const entry = workbook.entry(sheet);
  if (isHidden) {
    requireAnother(workbook, sheet, "隐藏");
    setAttribute(entry, "state", "hidden");
  } else entry.removeAttribute("state");
  showVisible(workbook);
  return `${isHidden ? "隐藏" : "重新显示"}工作表“${sheet.name}”`;
}

/** `keepsResults` turns the formulas that need the sheet into what they give now. */
export function deleteSheet(workbook: Workbook, sheet: Sheet, keepsResults: boolean): string {
  requireAnother(workbook, sheet, "删除");
  const { file, root } = workbook;
  const tables = file.relations(sheet.part).filter(({ kind }) => kind === "table");
  const names = childElements(child(root, "x:definedNames"));
  const lostNames = [
    ...tables.map(({ target }) => attribute(file.xml(target).documentElement, "displayName") ?? ""),
    ...names
      .filter((name) => namesSheet(name.textContent ?? "", sheet.name))
      .map((name) => attribute(name, "name") ?? ""),
  ].map((name) => name.toLowerCase());
  const isLost = (formula: string) =>
    namesSheet(formula, sheet.name) ||
    formula.split(/[^\p{L}\p{N}_.]+/u).some((word) => word && lostNames.includes(word.toLowerCase()));
  const users = formulaPlaces(workbook).filter(
    (place) => place.kind !== "名称" && place.sheet !== sheet && isLost(place.text),
  );
  const cells = users.filter(({ cell }) => cell);
  const others = users.length - cells.length;
  if (others > 0 || (cells.length > 0 && !keepsResults)) {
    const named = cells
      .slice(0, EXAMPLES)
      .map(({ sheet: own, row, column }) => `${own!.name}!${cellName(row!, column!)}`);
    const list = [
      ...(cells.length > 0
        ? [`${cells.length} 个公式（${named.join("、")}${cells.length > EXAMPLES ? "…" : ""}）`]
        : []),
      ...(others > 0 ? ["别处的图表或规则"] : []),
    ];
    const way =
      others > 0 ? "用 hideSheet 隐藏它" : "加 keepResults: true 把这些公式变成现在的结果再删，或用 hideSheet 隐藏它";
    throw new Problem(`“${sheet.name}”还被引用：${list.join("，")}。${way}。`);
  }
  for (const { cell, sheet: own } of cells) {
    workbook.setValue(cell!, workbook.value(cell));
    own!.touch();
  }
  workbook.removeSheet(sheet);
  showVisible(workbook);
  const kept = cells.length > 0 ? `，${cells.length} 个引用它的公式已变成数值` : "";
  return `删除工作表“${sheet.name}”${kept}`;
}

function requireAnother(workbook: Workbook, sheet: Sheet, what: string): void {
  if (workbook.sheets.some((other) => other !== sheet && !workbook.isHidden(other))) return;
  throw new Problem(`不能${what}“${sheet.name}”：至少要留一张看得见的工作表。`);
}

/** The file opens on a sheet that can be seen. */
function showVisible(workbook: Workbook): void {
  const entries = childElements(child(workbook.root, "x:sheets"));
  for (const view of childElements(child(workbook.root, "x:bookViews"))) {
    const active = Number(attribute(view, "activeTab") ?? 0);
    if (entries[active] && !attribute(entries[active], "state")) continue;
    const first = entries.findIndex((entry) => !attribute(entry, "state"));
    setAttribute(view, "activeTab", first);
    setAttribute(view, "firstSheet", 0);
    const shown = workbook.sheets.find((sheet) => workbook.entry(sheet) === entries[first]);
    for (const sheet of workbook.sheets) {
      const tab = child(sheet.root, "x:sheetViews", "x:sheetView");
      if (!tab || (sheet !== shown && attribute(tab, "tabSelected") !== "1")) continue;
      setAttribute(tab, "tabSelected", sheet === shown ? 1 : 0);
      sheet.touch();
    }
  }
}
