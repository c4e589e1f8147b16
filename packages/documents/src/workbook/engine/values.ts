// What formulas calculate with: the values of cells, grids of them, and how one kind becomes another.
import { parseValue } from "numfmt";
import { CellError, readDate } from "../values.ts";

/** The value of one cell. An empty one is `null`, which counts as 0 or as "". */
export type Scalar = number | string | boolean | null | CellError;

/** Rules throw them, or give them back. */
export const FAULT = {
  value: new CellError("#VALUE!"),
  missing: new CellError("#N/A"),
  division: new CellError("#DIV/0!"),
  number: new CellError("#NUM!"),
  reference: new CellError("#REF!"),
  name: new CellError("#NAME?"),
  apart: new CellError("#NULL!"),
};

/** Only Excel can work it out. No IFERROR may take it for an error. */
export class Unsupported extends Error {}

export class Grid {
  readonly rows: number;
  readonly columns: number;
  /** Row by row. */
  readonly cells: readonly Scalar[];
  /** Names the range that it was read from, so that what was found in it can be kept. */
  readonly range: string | undefined;
  readonly #columns = new Map<number, Grid>();

  constructor(rows: number, columns: number, cells: readonly Scalar[], range?: string) {
    this.rows = rows;
    this.columns = columns;
    this.cells = cells;
    this.range = range;
  }

  /** A single row or column reaches as far as it is wanted. */
  at(row: number, column: number): Scalar {
    if ((this.rows > 1 && row >= this.rows) || (this.columns > 1 && column >= this.columns)) return FAULT.missing;
    return this.cells[(this.rows > 1 ? row : 0) * this.columns + (this.columns > 1 ? column : 0)] ?? null;
  }

  get size(): number {
    return this.cells.length;
  }

  row(index: number): Grid {
    const start = index * this.columns;
    return new Grid(1, this.columns, this.cells.slice(start, start + this.columns), this.#part(`r${index}`));
  }

  column(index: number): Grid {
    if (this.columns === 1) return this;
    const known = this.#columns.get(index);
    if (known) return known;
    const cells: Scalar[] = [];
    for (let at = index; at < this.cells.length; at += this.columns) cells.push(this.cells[at]!);
    const column = new Grid(this.rows, 1, cells, this.#part(`c${index}`));
    this.#columns.set(index, column);
    return column;
  }

  #part(name: string): string | undefined {
    return this.range && `${this.range} ${name}`;
  }
}

/** Works out a rule for each place of the grids among its values. */
export function spread(values: readonly (Scalar | Grid)[], rule: (...values: Scalar[]) => Scalar): Scalar | Grid {
  const grids = values.filter((value) => value instanceof Grid);
  if (grids.length === 0) return rule(...(values as Scalar[]));
  const rows = Math.max(...grids.map((grid) => grid.rows));
  const columns = Math.max(...grids.map((grid) => grid.columns));
  const cells: Scalar[] = new Array(rows * columns);
  const here: Scalar[] = new Array(values.length);
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      for (let index = 0; index < values.length; index++) {
        const value = values[index]!;
        here[index] = value instanceof Grid ? value.at(row, column) : value;
      }
      cells[row * columns + column] = rule(...here);
    }
  }
  return new Grid(rows, columns, cells);
}

/** The same for two values. Long tables spend most of their time here. */
export function combine(
  one: Scalar | Grid,
  other: Scalar | Grid,
  rule: (one: Scalar, other: Scalar) => Scalar,
): Scalar | Grid {
  if (!(one instanceof Grid || other instanceof Grid)) return rule(one, other);
  if (one instanceof Grid && other instanceof Grid && (one.rows !== other.rows || one.columns !== other.columns))
    return spread([one, other], rule);
  const shape = one instanceof Grid ? one : (other as Grid);
  const cells: Scalar[] = new Array(shape.size);
  for (let at = 0; at < cells.length; at++)
    cells[at] = rule(one instanceof Grid ? one.cells[at]! : one, other instanceof Grid ? other.cells[at]! : other);
  return new Grid(shape.rows, shape.columns, cells);
}

/** Calculating leaves traces behind the 15 digits that count. */
export const tidy = (number: number) => Number(number.toPrecision(15));

const PLAIN_NUMBER = /^\s*[-+]?(\d+\.?\d*|\.\d+)(e[-+]?\d+)?\s*$/i;
const MONTH = /^(\d{4})[-/年](\d{1,2})月?$/;

/** Excel keeps 15 digits of a number: to its conditions, many identity cards are the same. */
export function plainNumber(text: string): number {
  return Number(/^\d{16,}$/.test(text) ? text.slice(0, 15).padEnd(text.length, "0") : text);
}

/** The number, day or time that a text stands for when it is calculated with. */
export function readFigure(text: string): number | undefined {
  if (PLAIN_NUMBER.test(text)) return plainNumber(text);
  if (!/\d/.test(text)) return undefined;
  const plain = text
    .trim()
    .replace(/^([-+]?)[¥￥]/, "$1")
    .replace(/(\d)(am|pm)$/i, "$1 $2");
  // "2026.8.1" is no date to Excel.
  const day = /^\d+\./.test(plain) ? undefined : readDate(plain.replace(MONTH, "$1-$2-1"));
  const read = day ?? parseValue(plain)?.value;
  return typeof read === "number" ? read : undefined;
}

export function toNumber(value: Scalar): number {
  if (typeof value === "number") return value;
  if (value === null) return 0;
  if (typeof value === "boolean") return Number(value);
  if (value instanceof CellError) throw value;
  const read = readFigure(value);
  if (read === undefined) throw FAULT.value;
  return read;
}

export function toText(value: Scalar): string {
  if (typeof value === "string") return value;
  if (value === null) return "";
  if (value instanceof CellError) throw value;
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE";
  return String(tidy(value))
    .replace(/e([+-])(\d)$/, "E$10$2")
    .replace("e", "E");
}

export function toBoolean(value: Scalar): boolean {
  if (value instanceof CellError) throw value;
  if (typeof value !== "string") return Boolean(value);
  if (/^(true|false)$/i.test(value)) return value.length === 4;
  throw FAULT.value;
}

/** Numbers come before texts, and texts before TRUE and FALSE. */
export function rankOf(value: Scalar): number {
  return ["number", "string", "boolean"].indexOf(typeof value);
}

const collator = new Intl.Collator("zh", { sensitivity: "accent" });

/** Below 0 if `one` comes first. Case doesn't count, and an empty cell is what it is compared with. */
export function compare(one: Scalar, other: Scalar): number {
  if (one instanceof CellError) throw one;
  if (other instanceof CellError) throw other;
  const left = one ?? emptyLike(other);
  const right = other ?? emptyLike(one);
  if (typeof left === "number" && typeof right === "number") {
    const isClose = left === right || (Math.abs(left - right) < Math.abs(left) * 5e-15 && tidy(left) === tidy(right));
    return isClose ? 0 : left - right;
  }
  if (typeof left === "string" && typeof right === "string") {
    return left.toLowerCase() === right.toLowerCase() ? 0 : collator.compare(left, right) || (left < right ? -1 : 1);
  }
  return rankOf(left) - rankOf(right) || Number(left) - Number(right);
}

/** Compares two values like "=" in a formula. */
export function isEqual(one: Scalar, other: Scalar): boolean {
  if (typeof one !== "string" || typeof other !== "string") return compare(one, other) === 0;
  return one === other || (one.length === other.length && one.toLowerCase() === other.toLowerCase());
}

function emptyLike(value: Scalar): number | string | boolean {
  if (typeof value === "string") return "";
  return typeof value === "boolean" ? false : 0;
}
