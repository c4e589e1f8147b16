// The cells of a sheet. They are by far the most of a workbook, so they are read by a fast parser into plain records, and
// what nobody changes is written back as it was.
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { SaxesParser } from "saxes";
import { dropForbidden } from "../shared/xml-text.ts";
import { cellName, readCell, shiftFormula } from "./addresses.ts";

export interface Cell {
  /** Its number in the workbook's list of styles. */
  style?: number;
  /** "s" a shared text, "str" a formula's text, "inlineStr", "b", "e" an error; absent for numbers. */
  type?: string;
  /** As the file has it: for a shared text its number. */
  value?: string;
  formula?: string;
  /** What else the file says about the formula, such as the area of an array formula. */
  formulaDetails?: Record<string, string>;
  /** The XML inside an inline text. */
  inline?: string;
  /** Attributes that are kept as they are. */
  others?: Record<string, string>;
}

export interface Row {
  attributes: Record<string, string>;
  cells: Map<number, Cell>;
}

export type Rows = Map<number, Row>;

const FRAME = /<((?:\w+:)?)sheetData\b[^>]*?(?:\/>|>([\s\S]*)<\/\1sheetData>)/;

export interface SheetText {
  rows: Rows;
  /** The sheet without its cells. */
  frame: string;
}

export function splitSheet(xml: string): SheetText {
  const [all = "", prefix = "", content = ""] = FRAME.exec(xml) ?? [];
  const at = xml.indexOf(all);
  return {
    rows: parseRows(content, prefix),
    frame: `${xml.slice(0, at)}<${prefix}sheetData/>${xml.slice(at + all.length)}`,
  };
}

export function joinSheet({ rows, frame }: SheetText): string {
  const [empty = "", prefix = ""] = FRAME.exec(frame) ?? [];
  const at = frame.indexOf(empty);
  const data = `<${prefix}sheetData>${printRows(rows, prefix)}</${prefix}sheetData>`;
  return frame.slice(0, at) + data + frame.slice(at + empty.length);
}

function parseRows(content: string, prefix: string): Rows {
  const rows: Rows = new Map();
  const parser = new SaxesParser<{ fragment: true; xmlns: false }>({ fragment: true, xmlns: false });
  const shared = new Map<string, { formula: string; row: number; column: number }>();
  let row: Row = { attributes: {}, cells: new Map() };
  let rowNumber = 0;
  let column = 0;
  let cell: Cell = {};
  let text = "";
  let inlineStart = 0;

  parser.on("opentag", ({ name, attributes }) => {
    text = "";
    switch (name.slice(prefix.length)) {
      case "row":
        rowNumber = Number(attributes.r ?? rowNumber + 1);
        column = 0;
        row = { attributes, cells: new Map() };
        rows.set(rowNumber, row);
        break;
      case "c": {
        const { r, s, t, ...others } = attributes;
        column = r ? readCell(r).column : column + 1;
        cell = { style: s === undefined ? undefined : Number(s), type: t };
        if (Object.keys(others).length > 0) cell.others = others;
        row.cells.set(column, cell);
        break;
      }
      case "f":
        cell.formulaDetails = attributes;
        break;
      case "is":
        inlineStart = parser.position;
        break;
    }
  });
  parser.on("text", (piece) => {
    text += piece;
  });
  parser.on("closetag", ({ name }) => {
    switch (name.slice(prefix.length)) {
      case "v":
        cell.value = text;
        break;
      case "f":
        readFormula();
        break;
      case "is":
        cell.inline = content.slice(inlineStart, content.lastIndexOf("<", parser.position - 1));
        break;
    }
  });

  /** Formulas that a column shares are written once. Each cell gets its own, so that one can change without the others. */
  function readFormula(): void {
    const { t: kind, si = "", ref, ...details } = cell.formulaDetails ?? {};
    cell.formula = text;
    if (kind !== "shared") return;
    cell.formulaDetails = details;
    if (text) shared.set(si, { formula: text, row: rowNumber, column });
    const first = shared.get(si);
    if (first) cell.formula = shiftFormula(first.formula, rowNumber - first.row, column - first.column);
  }

  parser.write(content).close();
  return rows;
}

function printRows(rows: Rows, prefix: string): string {
  const pieces: string[] = [];
  for (const [number, row] of [...rows].sort(byNumber)) {
    pieces.push(`<${prefix}row${printAttributes({ ...row.attributes, r: String(number) })}>`);
    for (const [column, cell] of [...row.cells].sort(byNumber))
      pieces.push(printCell(cell, cellName(number, column), prefix));
    pieces.push(`</${prefix}row>`);
  }
  return pieces.join("");
}

function printCell(
  { style, type, value, formula, formulaDetails, inline, others }: Cell,
  name: string,
  prefix: string,
): string {
  const attributes = printAttributes({ r: name, s: style?.toString(), t: type, ...others });
  const formulaXml =
    formula === undefined
      ? ""
      : `<${prefix}f${printAttributes(formulaDetails ?? {})}>${escapeXml(formula)}</${prefix}f>`;
  const valueXml = value === undefined ? "" : `<${prefix}v>${escapeXml(value)}</${prefix}v>`;
  const inlineXml = inline === undefined ? "" : `<${prefix}is>${inline}</${prefix}is>`;
  const content = formulaXml + valueXml + inlineXml;
  return content ? `<${prefix}c${attributes}>${content}</${prefix}c>` : `<${prefix}c${attributes}/>`;
}

function printAttributes(attributes: Record<string, string | undefined>): string {
  return Object.entries(attributes)
    .map(([name, value]) => (value === undefined ? "" : ` ${name}="${escapeXml(value)}"`))
    .join("");
}

export function escapeXml(text: string): string {
  return escapeMarkup(dropForbidden(text));
}

function byNumber([one]: [number, unknown], [other]: [number, unknown]): number {
  return one - other;
}
