// Formulas that pick records by what stands beside or above them, as "=SUMIFS(订单!F:F,订单!B:B,$A2)" does in a report. Tried
// on a single record, they tell whether they count it, in whatever way they were written.
import { columnName, fixedArea, readArea } from "@velmora/documents/workbook/addresses.ts";
import { columnKey, columnsIn } from "@velmora/documents/workbook/column-names.ts";
import { Book } from "@velmora/documents/workbook/engine/book.ts";
import { Calculation } from "@velmora/documents/workbook/engine/calculation.ts";
import { changeAreas, changeParts } from "@velmora/documents/workbook/formula-text.ts";
import { type OwnTable, ownTables } from "@velmora/documents/workbook/own-tables.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { Value } from "@velmora/documents/workbook/values.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { attribute, child, childElements } from "@velmora/documents/xml.ts";

/** Others, such as VLOOKUP, may also name records, but each of their rows asks for one that it wants. */
const PICKING = /\b(SUMIFS?|COUNTIFS?|AVERAGEIFS?|MAXIFS|MINIFS|SUMPRODUCT|AGGREGATE)\(/i;

export interface Picker {
  sheet: Sheet;
  row: number;
  column: number;
  text: string;
  /** The columns of the records at which it looks. */
  fields: number[];
  /** The columns of the cells in its own row, and the rows of those above it, by which it picks. */
  beside: number[];
  above: number[];
}

/** What a formula shall find in cells of its own sheet, by their places. */
export type Given = ReadonlyMap<string, Value>;

export const placeKey = (row: number, column: number) => `${row},${column}`;

export class PickingFormulas {
  /** From the top of each sheet to its end. */
  readonly all: Picker[];
  readonly #workbook: Workbook;
  readonly #source: Sheet;
  readonly #records: readonly number[];
  readonly #tables: readonly OwnTable[];
  /** The areas that people have given a name, in the whole workbook. */
  readonly #names: ReadonlyMap<string, string>;
  #calculation: Calculation | undefined;

  /** `records` are the rows of `source` that the formulas must include. All results must be up to date. */
  constructor(workbook: Workbook, source: Sheet, records: readonly number[]) {
    this.#workbook = workbook;
    this.#source = source;
    this.#records = records;
    this.#tables = ownTables(workbook);
    this.#names = new Map(
      childElements(child(workbook.root, "x:definedNames")).flatMap((entry) => {
        const area = entry.textContent ?? "";
        const isMeant = /^[^(,]+![$A-Z\d]+:[$A-Z\d]+$/i.test(area) && attribute(entry, "localSheetId") === undefined;
        return isMeant ? [[attribute(entry, "name")!.toLowerCase(), area]] : [];
      }),
    );
    this.all = workbook.sheets.flatMap((sheet) =>
      [...sheet.rows]
        .sort(([one], [other]) => one - other)
        .flatMap(([row, { cells }]) =>
          [...cells].flatMap(([column, { formula }]) =>
            formula && PICKING.test(formula) ? this.#read(sheet, row, column, this.#withAreas(formula, row)) : [],
          ),
        ),
    );
  }

  #read(sheet: Sheet, row: number, column: number, text: string): Picker[] {
    const fields = new Set<number>();
    this.#changeRecords(text, sheet, (left, right) => {
      for (let field = left; field <= right; field++) fields.add(field);
      return "";
    });
    if (fields.size === 0) return [];
    const [beside, above] = [new Set<number>(), new Set<number>()];
    changeAreas(text, sheet.name, sheet.name, (area) => {
      if (area.includes(":")) return area;
      const { top, left } = readArea(area.replaceAll("$", ""), 1);
      if (top === row && left !== column) beside.add(left);
      if (left === column && top < row) above.add(top);
      return area;
    });
    return [{ sheet, row, column, text, fields: [...fields], beside: [...beside], above: [...above] }];
  }

  /** A formula of a row with areas in place of their names, and of those of a table's columns. */
  #withAreas(formula: string, row: number): string {
    if (!formula.includes("[") && this.#names.size === 0) return formula;
    return changeParts(formula, ({ all, table: name, columns, call }) => {
      // A name can be that of a function too, such as "Date".
      if (!columns) return (call ? undefined : this.#names.get(all.toLowerCase())) ?? all;
      const table = this.#tables.find((one) => one.name.toLowerCase() === name?.toLowerCase());
      const [column, ...others] = columnsIn(columns);
      if (!table || column === undefined || others.length > 0) return all;
      const { top, left, bottom } = table.area;
      const at = left + table.columns.findIndex((known) => columnKey(known) === columnKey(column));
      // Only a table's own rows can say this.
      if (columns.startsWith("[[#This Row]") && at >= left) return `$${columnName(at)}${row}`;
      if (columns.includes("[#")) return all;
      const area = {
        top: top + Number(table.hasHeader),
        bottom: bottom - Number(table.hasTotals),
        left: at,
        right: at,
      };
      return at < left ? all : fixedArea(table.sheet.name, area);
    });
  }

  /** Whether a row has a formula that looks at all records, such as the rest that no other row counts. */
  hasRest(sheet: Sheet, row: number): boolean {
    const cells = [...(sheet.rows.get(row)?.cells.values() ?? [])];
    return cells.some(({ formula = "" }) => {
      const text = this.#withAreas(formula, row);
      return !PICKING.test(formula) && this.#changeRecords(text, sheet, () => "") !== text;
    });
  }

  /** Changes the areas that include the records. */
  #changeRecords(text: string, own: Sheet, change: (left: number, right: number) => string): string {
    const [first = 0, last = first] = [this.#records[0], this.#records.at(-1)];
    return changeAreas(text, this.#source.name, own.name, (area) => {
      if (!/[A-Z].*:/i.test(area)) return area;
      const { top, left, bottom, right } = readArea(area.replaceAll("$", ""), last);
      return top <= first && bottom >= last ? change(left, right) : area;
    });
  }

  /** Whether a formula counts a record. `given` replaces the values of cells. */
  counts(picker: Picker, record: number, given: Given = new Map()): boolean {
    const { sheet, row, column } = picker;
    const text = changeParts(picker.text, ({ all, owner, area }) => {
      if (!area || area.includes(":") || (owner && owner.replace(/^'|'$/g, "") !== sheet.name)) return all;
      const { top, left } = readArea(area.replaceAll("$", ""), 1);
      const key = placeKey(top, left);
      return given.has(key) ? literal(given.get(key)) : all;
    });
    const place = { sheet: this.#workbook.sheets.indexOf(sheet), row, column };
    const isArray = sheet.cell(row, column)?.formulaDetails?.t === "array";
    this.#calculation ??= new Calculation(new Book(this.#workbook), { fromStored: true });
    const calculation = this.#calculation;
    const resultFor = (only: number) => {
      const single = this.#changeRecords(
        text,
        sheet,
        (left, right) => `${columnName(left)}${only}:${columnName(right)}${only}`,
      );
      try {
        return calculation.evaluateText(single, { ...place, isArray });
      } catch {
        // Only Excel knows.
        return undefined;
      }
    };
    const result = resultFor(record);
    // Some formulas begin with an amount of their own.
    return typeof result === "number" && result !== 0 && result !== resultFor((this.#source.used?.bottom ?? 0) + 1);
  }
}

const literal = (value: Value) =>
  typeof value === "string" ? `"${value.replaceAll('"', '""')}"` : value === undefined ? '""' : String(value);
