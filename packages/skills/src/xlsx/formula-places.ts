// Where a workbook holds formulas: in cells, names, charts, conditions, lists to choose from. When a sheet is renamed or its
// rows move, all of them have to follow.
import { Problem } from "../shared/commands.ts";
import { attribute, child, childElements, type Document, type Element, setAttribute } from "../shared/xml.ts";
import { cellName, quotedSheet } from "./addresses.ts";
import type { Cell } from "./cells.ts";
import { findPivots, sourceOf } from "./pivots.ts";
import type { Sheet } from "./sheet.ts";
import type { Workbook } from "./workbook.ts";

export interface FormulaPlace {
  text: string;
  write(text: string): void;
  /** Whose cells are meant where the formula names no sheet. */
  sheet?: Sheet;
  cell?: Cell;
  row?: number;
  column?: number;
  /** As a person knows it. */
  kind: "公式" | "名称" | "图表" | "规则" | "透视表";
  /** In full, for one that can be told from others. */
  name?: string;
  /** For a sheet's filter and what is printed of it. */
  isOfSheet?: boolean;
}

const FORMULA_PARTS = ["f", "formula", "formula1", "formula2", "calculatedColumnFormula", "totalsRowFormula"];

export function formulaPlaces(workbook: Workbook): FormulaPlace[] {
  const { file, root } = workbook;
  const inXml = (parent: Document | Element, kind: FormulaPlace["kind"], sheet?: Sheet) =>
    FORMULA_PARTS.flatMap((name) => Array.from(parent.getElementsByTagNameNS("*", name))).map((element) =>
      inElement(element, kind, sheet),
    );
  const names = childElements(child(root, "x:definedNames")).map((element) => ({
    ...inElement(element, "名称"),
    name: `名称“${attribute(element, "name")}”`,
    isOfSheet: attribute(element, "name")?.startsWith("_xlnm."),
  }));
  const sheetOf = (chart: string) =>
    workbook.sheets.find((sheet) =>
      file.relations(sheet.part).some(({ target }) => file.relations(target).some((inside) => inside.target === chart)),
    );
  const charts = file
    .list(/^xl\/charts\/chart[^/]*\.xml$/)
    .flatMap((part) => inXml(file.xml(part), "图表", sheetOf(part)));
  const sheets = workbook.sheets.flatMap((sheet) => [
    ...inCells(sheet),
    ...inXml(sheet.root, "规则", sheet),
    ...childElements(child(sheet.root, "x:hyperlinks")).flatMap((link) => inLink(link, sheet)),
    ...file
      .relations(sheet.part)
      .filter(({ kind }) => kind === "table")
      .flatMap(({ target }) => inXml(file.xml(target), "规则", sheet)),
  ]);
  return [...names, ...charts, ...sheets, ...pivotSources(workbook)];
}

function pivotSources(workbook: Workbook): FormulaPlace[] {
  return findPivots(workbook).flatMap(({ name, cache }) => {
    const source = sourceOf(cache);
    const text = attribute(source, "ref");
    const sheet = workbook.sheets.find((candidate) => candidate.name === attribute(source, "sheet"));
    if (!source || !text || !sheet || attribute(source, "r:id")) return [];
    const write = (ref: string) => setAttribute(source, "ref", ref);
    return [{ text, write, sheet, kind: "透视表" as const, name: `透视表“${name}”` }];
  });
}

function inCells(sheet: Sheet): FormulaPlace[] {
  return [...sheet.rows].flatMap(([row, { cells }]) =>
    [...cells].flatMap(([column, cell]) => {
      if (!cell.formula) return [];
      const write = (text: string) => {
        cell.formula = text;
        sheet.touch();
      };
      return [{ text: cell.formula, write, sheet, cell, row, column, kind: "公式" as const }];
    }),
  );
}

function inElement(element: Element, kind: FormulaPlace["kind"], sheet?: Sheet): FormulaPlace {
  const write = (text: string) => {
    element.textContent = text;
    sheet?.touch();
  };
  return { text: element.textContent ?? "", write, sheet, kind };
}

/** To another place of the workbook. */
function inLink(link: Element, sheet: Sheet): FormulaPlace[] {
  const text = attribute(link, "location");
  if (!text) return [];
  const write = (location: string) => {
    setAttribute(link, "location", location);
    sheet.touch();
  };
  return [{ text, write, sheet, kind: "规则" }];
}

/** LibreOffice also writes names such as "1月" without quotes. */
const NAME = String.raw`[\p{L}\p{N}_][\p{L}\p{N}_.]*`;
const AREA = String.raw`\$?[A-Z]{1,3}\$?\d{1,7}(?::\$?[A-Z]{1,3}\$?\d{1,7})?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d{1,7}:\$?\d{1,7}`;
/** Texts, names of a table's columns, cells of other files and errors such as "#REF!B2" are passed over. */
const PASSED = String.raw`"(?:[^"]|"")*"|\[[^\]]*\](?:${NAME}![$\w:]+)?|#(?:DIV\/0|[A-Z]+)![$\w:]*`;
const OWNER = String.raw`(?<![\p{L}\p{N}_.$])(?:('(?:[^']|'')+'|${NAME}(?::${NAME})?)!)`;
const OWNERS = new RegExp(`${PASSED}|${OWNER}`, "giu");
const AREAS = new RegExp(String.raw`${PASSED}|${OWNER}?(?<![\p{L}\p{N}_.$])(${AREA})(?![\p{L}\p{N}_.(!])`, "giu");

/** The sheet that is named before "!"; of several, as in "一月:三月", the first and the last one. */
const sheetsOf = (owner: string) => owner.replace(/^'|'$/g, "").replaceAll("''", "'").split(":");
const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

export function namesSheet(formula: string, sheet: string): boolean {
  return [...formula.matchAll(OWNERS)].some(
    ([, owner]) => owner && sheetsOf(owner).some((name) => isSame(name, sheet)),
  );
}

/** Names of the same kind, such as "8月" and "9月". */
const kindOf = (name: string) => name.replace(/[\d〇一二三四五六七八九十]+/g, "#");

/** The formulas that go through several sheets, as "SUM(1月:8月!B4)", but not through a new one that belongs to them. */
export function sumsWithout(workbook: Workbook, name: string): string[] {
  return formulaPlaces(workbook).flatMap(({ text, sheet, row, column }) => {
    const isMeant = [...text.matchAll(OWNERS)].some(([, owner]) => {
      const [, end] = sheetsOf(owner ?? "");
      return end !== undefined && kindOf(end) === kindOf(name);
    });
    return isMeant && sheet && row && column ? `${sheet.name}!${cellName(row, column)}` : [];
  });
}

/** Names that would be read as something else, such as a number or a cell. */
const UNCLEAR = /^(\d|[A-Z]{1,3}\d+$|R\d*(C\d*)?$|C\d*$|TRUE$|FALSE$)/i;

/** A formula as Excel reads it, with quotes around the names of sheets that need them. */
export function quoteSheets(formula: string): string {
  return formula.replace(OWNERS, (all, owner?: string) => {
    if (!owner || owner.startsWith("'") || !owner.split(":").some((name) => UNCLEAR.test(name))) return all;
    return `${quotedSheet(owner)}!`;
  });
}

export function renameInFormula(formula: string, from: string, to: string): string {
  return formula.replace(OWNERS, (all, owner?: string) => {
    if (!owner) return all;
    const names = sheetsOf(owner);
    if (!names.some((name) => isSame(name, from))) return all;
    return `${quotedSheet(names.map((name) => (isSame(name, from) ? to : name)).join(":"))}!`;
  });
}

/** A formula as it reads once its references to a sheet are changed. `own` is the sheet where it stands. */
export function changeAreas(formula: string, sheet: string, own: string | undefined, change: (area: string) => string) {
  return formula.replace(AREAS, (all, owner?: string, area?: string) => {
    const meant = owner ? sheetsOf(owner) : [own ?? ""];
    if (!area || meant.length > 1 || !isSame(meant[0]!, sheet)) return all;
    return all.slice(0, all.length - area.length) + change(area);
  });
}

/** An area as it reads after `count` rows have come in before the row `from`. */
export function moveRows(area: string, from: number, count: number): string {
  return area.replace(/\d+/g, (row) => {
    const moved = Number(row) >= from ? Number(row) + count : Number(row);
    if (moved > 1_048_576 && Number(row) < 1_048_576) throw new Problem("工作表最下面放不下这么多行。");
    return String(Math.min(moved, 1_048_576));
  });
}
