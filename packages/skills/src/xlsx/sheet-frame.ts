// What else in a sheet contains the addresses of cells: merged cells, rules, filters, notes, and where charts stand. All of it
// follows when rows or columns come in.
import { cellName } from "@velmora/documents/workbook/addresses.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { attribute, descendants, type Element, setAttribute } from "@velmora/documents/xml.ts";

export interface Insertion {
  kind: "rows" | "columns";
  from: number;
  count: number;
  /** Areas as they read afterwards. */
  move(areas: string): string;
}

/** The names that a file has for both. */
const NAMES = {
  rows: { breaks: "rowBreaks", split: "ySplit", anchor: "xdr:row", note: "Row" },
  columns: { breaks: "colBreaks", split: "xSplit", anchor: "xdr:col", note: "Column" },
} as const;

export function moveFrame({ file }: Workbook, sheet: Sheet, insertion: Insertion): void {
  const { kind, from, count, move } = insertion;
  const names = NAMES[kind];
  const moveAreas = (element: Element) => {
    for (const name of ["ref", "sqref", "activeCell"]) {
      const areas = attribute(element, name);
      if (areas) setAttribute(element, name, move(areas));
    }
  };
  const all = (root: Element) => [root, ...Array.from(root.getElementsByTagName("*"))];
  for (const element of all(sheet.root)) {
    moveAreas(element);
    if (element.localName === "pane") keepFrozen(element, insertion);
    if (element.localName === "sqref") element.textContent = move(element.textContent ?? "");
    const id = Number(attribute(element, "id"));
    if (element.localName === "brk" && id >= from - 1 && element.parentNode?.nodeName.endsWith(names.breaks))
      setAttribute(element, "id", id + count);
  }
  for (const { kind: part, target } of file.relations(sheet.part)) {
    if (["table", "comments", "threadedComment", "pivotTable"].includes(part))
      all(file.xml(target).documentElement!).forEach(moveAreas);
    // Rows and columns are counted from 0 here.
    const moved = (place: number) => (place >= from - 1 ? place + count : place);
    if (part === "drawing")
      for (const place of descendants(file.xml(target), names.anchor))
        place.textContent = String(moved(Number(place.textContent)));
    if (part === "vmlDrawing") {
      const places = new RegExp(`<x:${names.note}>(\\d+)<`, "g");
      const xml = file.text(target).replace(places, (_, place) => `<x:${names.note}>${moved(Number(place))}<`);
      file.write(target, xml);
    }
  }
}

/** What was always visible, such as the column names, still is when something comes in before it. */
function keepFrozen(pane: Element, { kind, from, count, move }: Insertion): void {
  const { split } = NAMES[kind];
  const frozen = Number(attribute(pane, split) ?? 0);
  if (!attribute(pane, "state")?.startsWith("frozen") || from > frozen) return;
  const first = kind === "rows" ? cellName(frozen + 1, 1) : cellName(1, frozen + 1);
  setAttribute(pane, split, frozen + count);
  setAttribute(pane, "topLeftCell", move(attribute(pane, "topLeftCell") ?? first));
}
