// Places in a sheet: "B7" is column 2, row 7.
import { Problem } from "../problem.ts";

export interface Area {
  top: number;
  left: number;
  bottom: number;
  right: number;
}

export const LAST_ROW = 1_048_576;
export const LAST_COLUMN = 16_384;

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

export const isInside = ({ top, left, bottom, right }: Area, row: number, column: number) =>
  row >= top && row <= bottom && column >= left && column <= right;

export const isTogether = (one: Area, other: Area) =>
  one.top <= other.bottom && one.bottom >= other.top && one.left <= other.right && one.right >= other.left;

export const quotedSheet = (name: string) => `'${name.replaceAll("'", "''")}'`;

/** An area as a formula of another sheet names it, so that it stays when the formula is copied. */
export function fixedArea(sheet: string, { top, left, bottom, right }: Area): string {
  const corner = (row: number, column: number) => `$${columnName(column)}$${row}`;
  return `${quotedSheet(sheet)}!${corner(top, left)}:${corner(bottom, right)}`;
}
