// What formulas can refer to in a workbook: cells by their places, names, and tables.
import { attribute, child, childElements } from "../../xml.ts";
import { type Area, readArea } from "../addresses.ts";
import type { Cell } from "../cells.ts";
import { type OwnTable, ownTables } from "../own-tables.ts";
import type { Workbook } from "../workbook.ts";
import { type Scalar, Unsupported } from "./values.ts";

export interface Place {
  /** Its number in the workbook. */
  sheet: number;
  row: number;
  column: number;
}

export interface NamedTable extends Omit<OwnTable, "sheet"> {
  sheet: number;
}

export class Book {
  readonly workbook: Workbook;
  readonly tables: NamedTable[];
  /** Whether a formula has asked for others that weren't read. */
  lacksFormulas = false;
  readonly #last: { row: number; column: number };
  readonly #sheets: ReadonlyMap<string, number>;
  readonly #names = new Map<string, string>();
  readonly #filters: Area[][];

  constructor(workbook: Workbook) {
    this.workbook = workbook;
    const used = workbook.sheets.flatMap((sheet) => sheet.used ?? []);
    // All sheets are treated as equally long, so that whole columns of different sheets have the same size.
    this.#last = {
      row: Math.max(1, ...used.map(({ bottom }) => bottom)),
      column: Math.max(1, ...used.map(({ right }) => right)),
    };
    this.#sheets = new Map(workbook.sheets.map(({ name }, index) => [name.toLowerCase(), index]));
    const entries = childElements(child(workbook.root, "x:sheets"), "x:sheet");
    for (const name of childElements(child(workbook.root, "x:definedNames"), "x:definedName")) {
      const scope = attribute(name, "localSheetId");
      const sheet = scope === undefined ? "" : attribute(entries[Number(scope)], "name");
      this.#names.set(nameKey(attribute(name, "name") ?? "", sheet), name.textContent ?? "");
    }
    this.tables = ownTables(workbook).map((table) => ({ ...table, sheet: workbook.sheets.indexOf(table.sheet) }));
    this.#filters = workbook.sheets.map(({ root }, index) =>
      [root, ...this.tables.filter(({ sheet }) => sheet === index).map((table) => table.root)].flatMap((owner) => {
        const filter = child(owner, "x:autoFilter");
        return child(filter, "x:filterColumn") ? readArea(attribute(filter, "ref") ?? "A1", 1) : [];
      }),
    );
  }

  sheet(name: string): number | undefined {
    return this.#sheets.get(name.toLowerCase());
  }

  cell({ sheet: index, row, column }: Place): Cell | undefined {
    const sheet = this.workbook.sheets[index];
    if (sheet?.rest && row >= sheet.rest.first && row <= sheet.rest.last) {
      this.lacksFormulas ||= sheet.rest.calculated.has(column);
      throw new Unsupported();
    }
    return sheet?.cell(row, column);
  }

  /** What the file holds for a cell. */
  stored(cell: Cell | undefined): Scalar {
    return this.workbook.value(cell) ?? null;
  }

  /** What a name stands for on a sheet. */
  meaning(name: string, sheet: number): string | undefined {
    const own = this.#names.get(nameKey(name, this.workbook.sheets[sheet]?.name));
    return own ?? this.#names.get(nameKey(name, ""));
  }

  table(name: string): NamedTable | undefined {
    return this.tables.find((table) => table.name.toLowerCase() === name.toLowerCase());
  }

  /** Returns the area without the empty cells at the end of whole columns and rows. */
  trim({ top, left, bottom, right }: Area): Area {
    const isLong = bottom - top > 10_000;
    const isWide = right - left > 1000;
    return {
      top,
      left,
      bottom: isLong ? Math.max(top, Math.min(bottom, this.#last.row)) : bottom,
      right: isWide ? Math.max(left, Math.min(right, this.#last.column)) : right,
    };
  }

  isHidden(sheet: number, row: number): boolean {
    return this.workbook.sheets[sheet]?.isHidden(row) ?? false;
  }

  /** Hidden by a filter, not by hand. */
  isFilteredOut(sheet: number, row: number): boolean {
    return this.isHidden(sheet, row) && this.#filters[sheet]!.some(({ top, bottom }) => row > top && row <= bottom);
  }
}

const nameKey = (name: string, sheet = "") => `${sheet}\0${name}`.toLowerCase();
