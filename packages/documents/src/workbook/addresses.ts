// Places in a sheet: "B7" is column 2, row 7.
import { Problem } from "../problem.ts";

export interface Area {
  top: number;
  left: number;
  bottom: number;
  right: number;
}

const LAST_ROW = 1_048_576;
const LAST_COLUMN = 16_384;

export function columnName(column: number): string {
  let name = "";
  for (let rest = column; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    name = String.fromCharCode(65 + ((rest - 1) % 26)) + name;
  }
  return name;
}

export function columnNumber(name: string): number {
  return [...name.toUpperCase()].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);
}

export function cellName(row: number, column: number): string {
  return columnName(column) + row;
}

export function readCell(text: string): { row: number; column: number } {
  const [, letters = "", digits] = /^\$?([A-Z]{1,3})\$?(\d{1,7})$/i.exec(text.trim()) ?? [];
  const place = { row: Number(digits), column: columnNumber(letters) };
  if (place.row >= 1 && place.row <= LAST_ROW && place.column >= 1 && place.column <= LAST_COLUMN) return place;
  throw new Problem(`“${text}”不是单元格地址。写成 B7 这样。`);
}

/** Whole columns, such as "C:E", reach from the first row to `lastRow`. */
export function readArea(text: string, lastRow: number): Area {
  const [, from, to] = /^\s*([A-Z]{1,3}):([A-Z]{1,3})\s*$/i.exec(text) ?? [];
  if (from && to) return { top: 1, bottom: Math.max(lastRow, 1), left: columnNumber(from), right: columnNumber(to) };
  const [first = "", last = first] = text.split(":");
  const [one, other] = [readCell(first), readCell(last)];
  return {
    top: Math.min(one.row, other.row),
    bottom: Math.max(one.row, other.row),
    left: Math.min(one.column, other.column),
    right: Math.max(one.column, other.column),
  };
}

export function areaName({ top, left, bottom, right }: Area): string {
  const [first, last] = [cellName(top, left), cellName(bottom, right)];
  return first === last ? first : `${first}:${last}`;
}

export const quotedSheet = (name: string) => `'${name.replaceAll("'", "''")}'`;

/** An area as a formula of another sheet names it, so that it stays when the formula is copied. */
export function fixedArea(sheet: string, { top, left, bottom, right }: Area): string {
  const corner = (row: number, column: number) => `$${columnName(column)}$${row}`;
  return `${quotedSheet(sheet)}!${corner(top, left)}:${corner(bottom, right)}`;
}

/** Texts and quoted sheet names first: what looks like an address inside them is none. */
const REFERENCES =
  /"(?:[^"]|"")*"|'(?:[^']|'')*'|(?<![\w.$])(?:(\$?)([A-Z]{1,3})(\$?)(\d{1,7})|(\$?)([A-Z]{1,3}):(\$?)([A-Z]{1,3}))(?![\w(.!])/g;

/** A formula as it reads when it is copied so many rows down and columns to the right. */
export function shiftFormula(formula: string, rows: number, columns: number): string {
  const shift = (fixed: string, name: string) => (fixed ? name : columnName(columnNumber(name) + columns));
  return formula.replace(REFERENCES, (all, fixedColumn, column, fixedRow, row, fixedFrom, from, fixedTo, to) => {
    if (column) return fixedColumn + shift(fixedColumn, column) + fixedRow + (fixedRow ? row : Number(row) + rows);
    return from ? `${fixedFrom}${shift(fixedFrom, from)}:${fixedTo}${shift(fixedTo, to)}` : all;
  });
}

/** The rows that a formula names, in its order. Whole columns have none. */
export function rowsNamed(formula: string): { row: string | undefined; isFixed: boolean }[] {
  return Array.from(formula.matchAll(REFERENCES), (found) => ({ row: found[4], isFixed: found[3] === "$" }));
}

/** A formula with "$" before some of its rows, so that they stay when it is copied. */
export function fixRows(formula: string, isMeant: (row: string, index: number) => boolean): string {
  let index = -1;
  return formula.replace(REFERENCES, (all, _, column?: string, fixed?: string, row?: string) => {
    index++;
    return column && row && !fixed && isMeant(row, index) ? `${all.slice(0, -row.length)}$${row}` : all;
  });
}
