// Formulas as people write them, as Excel stores them, and what they give. The results are stored too: previews and phones
// show them without calculating.
import { calculateFormulas } from "@cj-tech-master/excelts/formula";
import { Problem } from "../shared/commands.ts";
import { attribute, child, childElements } from "../shared/xml.ts";
import { readArea } from "./addresses.ts";
import type { Cell } from "./cells.ts";
import type { Sheet } from "./sheet.ts";
import { CellError, type Value } from "./values.ts";
import type { Workbook } from "./workbook.ts";

/** Functions that are younger than the file format carry a mark in the file. */
const YOUNG = new Set(
  "AGGREGATE CONCAT IFS MAXIFS MINIFS SWITCH TEXTJOIN XLOOKUP XMATCH DAYS IFNA ISOWEEKNUM NUMBERVALUE XOR STDEV.P STDEV.S VAR.P VAR.S PERCENTILE.INC PERCENTILE.EXC QUARTILE.INC QUARTILE.EXC RANK.EQ RANK.AVG MODE.SNGL CEILING.MATH FLOOR.MATH NORM.DIST NORM.INV NORM.S.DIST NORM.S.INV COVARIANCE.P COVARIANCE.S FORECAST.LINEAR".split(
    " ",
  ),
);
/** Their results fill several cells, which takes more than a formula in the file. */
const SPILLING =
  /(?<![\w.])(FILTER|SORT|SORTBY|UNIQUE|SEQUENCE|RANDARRAY|LET|LAMBDA|MAP|REDUCE|VSTACK|HSTACK|TEXTSPLIT|TOCOL|TOROW|TAKE|DROP|CHOOSECOLS|CHOOSEROWS)\(/i;
const FUNCTION_NAME = /"(?:[^"]|"")*"|'(?:[^']|'')*'|(?<![\w.])([A-Z][A-Z0-9.]*)(?=\()/gi;

/** `written` is without its "=". */
export function storedFormula(written: string): string {
  const spilling = SPILLING.exec(written.replace(/"(?:[^"]|"")*"/g, '""'))?.[1];
  if (spilling)
    throw new Problem(`不能写入 ${spilling.toUpperCase()}：旧版 Excel 没有它。用 summary 或 tidy，或先算好再写值。`);
  return written.replace(FUNCTION_NAME, (all, name?: string) =>
    name && YOUNG.has(name.toUpperCase()) ? `_xlfn.${all}` : all,
  );
}

export function shownFormula(stored: string): string {
  return stored.replace(/_xlfn\.(?:_xlws\.)?|_xlws\./g, "");
}

type WorkbookLike = Parameters<typeof calculateFormulas>[0];
type SheetLike = WorkbookLike["worksheets"][number];
type CellLike = ReturnType<SheetLike["getCell"]>;

/** Calculates everything. What the engine doesn't know keeps the result that it has. */
export function calculate(workbook: Workbook): void {
  const results: [Cell, CellLike, Sheet][] = [];
  const worksheets = workbook.sheets.map((sheet, index) => {
    const cells = new Map<string, CellLike>();
    for (const [row, { cells: entries }] of sheet.rows) {
      for (const [column, cell] of entries) {
        const like = cellLike(workbook, cell, row, column);
        cells.set(`${row},${column}`, like);
        if (cell.formula !== undefined) results.push([cell, like, sheet]);
      }
    }
    return sheetLike(workbook, sheet, index + 1, cells);
  });
  if (results.length === 0) return;
  calculateFormulas({
    worksheets,
    getWorksheet: (key) => worksheets.find(({ id, name }) => id === key || name === key),
    properties: { date1904: workbook.from1904 },
    definedNames: { getAllEntries: () => namesOf(workbook), getAllNames: () => namesOf(workbook) },
  });
  for (const [cell, { result }, sheet] of results) {
    const value = toValue(result);
    if (value === undefined || isSame(workbook.value(cell), value)) continue;
    workbook.setResult(cell, value);
    sheet.touch();
  }
}

const EMPTY = 0;
const TEXT_OR_NUMBER = 2;
const FORMULA = 6;

function cellLike(workbook: Workbook, cell: Cell, row: number, column: number): CellLike {
  const value = fromValue(workbook.value(cell));
  if (cell.formula === undefined) {
    return {
      row,
      col: column,
      type: value === undefined ? EMPTY : TEXT_OR_NUMBER,
      model: {},
      value,
      result: undefined,
    };
  }
  const formula = shownFormula(cell.formula);
  const isArray = cell.formulaDetails?.t === "array";
  const model = isArray ? { formula, shareType: "array", ref: cell.formulaDetails?.ref } : { formula };
  return { row, col: column, type: FORMULA, formula, model, value: undefined, result: value };
}

function sheetLike(workbook: Workbook, sheet: Sheet, id: number, cells: Map<string, CellLike>): SheetLike {
  const eachRow = (...args: unknown[]) => {
    const callback = args.at(-1) as (row: { eachCell: (...args: unknown[]) => void }, number: number) => void;
    for (const [number, row] of sheet.rows) {
      const eachCell = (...args: unknown[]) => {
        const callback = args.at(-1) as (cell: CellLike, column: number) => void;
        for (const column of row.cells.keys()) callback(cells.get(`${number},${column}`)!, column);
      };
      callback({ eachCell }, number);
    }
  };
  return {
    id,
    name: sheet.name,
    dimensions: sheet.used ?? null,
    eachRow,
    findCell: (row, column) => cells.get(`${row},${column}`),
    // Where results fill several cells, the engine writes into cells that the file doesn't have.
    getCell: (row, column) =>
      cells.get(`${row},${column}`) ?? {
        row,
        col: column,
        type: EMPTY,
        model: {},
        value: undefined,
        result: undefined,
      },
    getTables: () => tablesOf(workbook, sheet),
  };
}

function tablesOf({ file }: Workbook, sheet: Sheet) {
  return file
    .relations(sheet.part)
    .filter(({ kind, target }) => kind === "table" && file.has(target))
    .map(({ target }) => {
      const root = file.xml(target).documentElement;
      const { top, left, bottom } = readArea(attribute(root, "ref") ?? "A1", 1);
      const headerRow = attribute(root, "headerRowCount") !== "0";
      const totalsRow = Number(attribute(root, "totalsRowCount") ?? 0) > 0;
      const columns = childElements(child(root, "x:tableColumns"), "x:tableColumn");
      const rowCount = bottom - top + 1 - Number(headerRow) - Number(totalsRow);
      return {
        table: {
          name: attribute(root, "displayName"),
          tl: { row: top, col: left },
          columns: columns.map((column) => ({ name: attribute(column, "name") ?? "" })),
          rows: Array(Math.max(rowCount, 0)),
          headerRow,
          totalsRow,
        },
      };
    });
}

function namesOf({ root }: Workbook) {
  return childElements(child(root, "x:definedNames"), "x:definedName").map((entry) => {
    const text = entry.textContent ?? "";
    const scope = attribute(entry, "localSheetId");
    const isArea = /^('[^']+'|[^!'"(]+)!\$?[A-Z]+\$?\d*(:\$?[A-Z]+\$?\d*)?$/i.test(text);
    return {
      name: attribute(entry, "name") ?? "",
      localSheetId: scope === undefined ? undefined : Number(scope),
      ranges: isArea ? [text] : [],
      formulaExpression: isArea ? undefined : text,
    };
  });
}

function fromValue(value: Value) {
  return value instanceof CellError ? { error: value.code } : value;
}

function toValue(result: CellLike["result"]): Value {
  if (result instanceof Date) return undefined;
  return typeof result === "object" ? new CellError(result.error) : result;
}

function isSame(one: Value, other: Value): boolean {
  if (one instanceof CellError && other instanceof CellError) return one.code === other.code;
  return one === other;
}
