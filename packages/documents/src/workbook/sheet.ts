// One sheet of a workbook: its cells, and around them its frame with column widths, fixed rows and the like.
import type { OfficeFile } from "../office-file.ts";
import {
  attribute,
  child,
  childElements,
  create,
  type Document,
  type Element,
  insert,
  parseXml,
  printXml,
  remove,
  setAttribute,
} from "../xml.ts";
import { type Area, areaName } from "./addresses.ts";
import { type Cell, joinSheet, type Rows, splitSheet } from "./cells.ts";

/** The parts of a sheet, in the order that Excel requires. */
const ORDER = [
  "sheetPr",
  "dimension",
  "sheetViews",
  "sheetFormatPr",
  "cols",
  "sheetData",
  "sheetCalcPr",
  "sheetProtection",
  "protectedRanges",
  "scenarios",
  "autoFilter",
  "sortState",
  "dataConsolidate",
  "customSheetViews",
  "mergeCells",
  "phoneticPr",
  "conditionalFormatting",
  "dataValidations",
  "hyperlinks",
  "printOptions",
  "pageMargins",
  "pageSetup",
  "headerFooter",
  "rowBreaks",
  "colBreaks",
  "customProperties",
  "cellWatches",
  "ignoredErrors",
  "smartTags",
  "drawing",
  "legacyDrawing",
  "legacyDrawingHF",
  "picture",
  "oleObjects",
  "controls",
  "webPublishItems",
  "tableParts",
  "extLst",
];

export class Sheet {
  name: string;
  readonly part: string;
  readonly rows: Rows;
  readonly #frame: Document;
  #isChanged = false;

  constructor(name: string, part: string, xml: string) {
    const { rows, frame } = splitSheet(xml);
    this.name = name;
    this.part = part;
    this.rows = rows;
    this.#frame = parseXml(frame, part);
  }

  get root(): Element {
    return this.#frame.documentElement!;
  }

  /** The smallest area with everything that holds something. */
  get used(): Area | undefined {
    let used: Area | undefined;
    for (const [row, { cells }] of this.rows) {
      for (const [column, { value, formula, inline }] of cells) {
        if (value === undefined && formula === undefined && inline === undefined) continue;
        used ??= { top: row, left: column, bottom: row, right: column };
        used.top = Math.min(used.top, row);
        used.left = Math.min(used.left, column);
        used.bottom = Math.max(used.bottom, row);
        used.right = Math.max(used.right, column);
      }
    }
    return used;
  }

  get hasFormulas(): boolean {
    return [...this.rows.values()].some(({ cells }) =>
      [...cells.values()].some(({ formula }) => formula !== undefined),
    );
  }

  isHidden(row: number): boolean {
    return /^(1|true)$/.test(this.rows.get(row)?.attributes.hidden ?? "");
  }

  cell(row: number, column: number): Cell | undefined {
    return this.rows.get(row)?.cells.get(column);
  }

  /** Returns a cell that can be changed. It is created if necessary. */
  editCell(row: number, column: number): Cell {
    const { cells } = this.editRow(row);
    const cell = cells.get(column) ?? {};
    cells.set(column, cell);
    return cell;
  }

  editRow(number: number) {
    this.touch();
    const row = this.rows.get(number) ?? { attributes: {}, cells: new Map<number, Cell>() };
    this.rows.set(number, row);
    return row;
  }

  touch(): void {
    this.#isChanged = true;
  }

  /** Returns a part of the frame. If it is missing, it is created at the right place. */
  framePart(name: string): Element {
    this.touch();
    const known = child(this.root, `x:${name}`);
    if (known) return known;
    const next = childElements(this.root).find((part) => ORDER.indexOf(part.localName!) > ORDER.indexOf(name));
    return insert(this.root, create(this.root, `x:${name}`), next);
  }

  mergedAreas(): string[] {
    return childElements(child(this.root, "x:mergeCells"), "x:mergeCell").map((entry) => attribute(entry, "ref") ?? "");
  }

  /** In characters. */
  width(column: number): number {
    const entry = childElements(child(this.root, "x:cols"), "x:col").find(
      (entry) => column >= Number(attribute(entry, "min")) && column <= Number(attribute(entry, "max")),
    );
    const usual = child(this.root, "x:sheetFormatPr");
    return Number((entry && attribute(entry, "width")) ?? (usual && attribute(usual, "defaultColWidth")) ?? 8.43);
  }

  /** In characters. A column of a wider group gets an entry of its own. */
  setWidth(column: number, width: number): void {
    const columns = this.framePart("cols");
    for (const entry of childElements(columns, "x:col")) {
      const [min, max] = [Number(attribute(entry, "min")), Number(attribute(entry, "max"))];
      if (column < min || column > max) continue;
      const piece = (from: number, to: number) => {
        if (from > to) return;
        const copy = entry.cloneNode(true) as Element;
        setAttribute(copy, "min", from);
        setAttribute(copy, "max", to);
        columns.insertBefore(copy, entry);
      };
      piece(min, column - 1);
      piece(column + 1, max);
      remove(entry);
    }
    const next = childElements(columns, "x:col").find((entry) => Number(attribute(entry, "min")) > column);
    insert(columns, create(columns, "x:col", { min: column, max: column, width, customWidth: 1 }), next);
  }

  save(file: OfficeFile): void {
    if (!this.#isChanged) return;
    const { used } = this;
    if (used) setAttribute(this.framePart("dimension"), "ref", areaName(used));
    file.write(this.part, joinSheet({ rows: this.rows, frame: printXml(this.#frame) }));
  }
}
