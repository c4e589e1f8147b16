// Finds out to which records a formula in a table refers: to its own, to the one beside it, or to all so far. People
// write such formulas with or without "$", so only a comparison with the formulas above and below shows which rows stay
// the same when a formula is copied.
import { type Area, columnNumber } from "@velmora/documents/workbook/addresses.ts";
import { changeAreas, fixRows, rowsNamed, shiftFormula } from "@velmora/documents/workbook/formula-text.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { FormulaPlace } from "./formula-places.ts";

export type InCell = Pick<FormulaPlace, "text"> & { sheet: Sheet; row: number; column: number };

export interface Named extends Area {
  isRange: boolean;
  isTopFixed: boolean;
  isBottomFixed: boolean;
}

/**
 * Undefined for whole columns and rows, such as the column names for each printed page: new records don't change them.
 */
function readNamed(area: string): Named | undefined {
  const corners = [...area.matchAll(/([A-Z]+)(\$?)(\d+)/gi)].map(([, letters = "", fixed, row]) => ({
    column: columnNumber(letters),
    row: Number(row),
    isFixed: fixed === "$",
  }));
  const [first, last = first] = corners;
  if (!first || !last) return undefined;
  return {
    top: first.row,
    bottom: last.row,
    left: first.column,
    right: last.column,
    isRange: corners.length > 1,
    isTopFixed: first.isFixed,
    isBottomFixed: last.isFixed,
  };
}

/**
 * Lists the areas on a sheet to which a formula refers, in their order. `own` is the sheet that contains the formula.
 */
export function areasNamed(text: string, sheet: string, own: string | undefined): (Named | undefined)[] {
  const found: (Named | undefined)[] = [];
  changeAreas(text, sheet, own, (area) => {
    found.push(readNamed(area));
    return area;
  });
  return found;
}

const ownAreas = ({ text, sheet }: InCell) =>
  areasNamed(text, sheet.name, sheet.name).filter((named) => named !== undefined);

export interface Copied {
  /** The formula, with "$" before all rows that stay the same when it is copied down. */
  text: string;
  /** Whether the row above or below has the same formula for its own record. */
  isRepeated: boolean;
}

export function asCopied({ text, sheet, row, column }: InCell): Copied {
  const bare = (formula: string) => formula.replaceAll("$", "");
  for (const step of [-1, 1]) {
    const neighbour = sheet.cell(row + step, column)?.formula;
    if (!neighbour) continue;
    const rows = rowsNamed(neighbour);
    const fixed = fixRows(text, (own, index) => rows[index]?.row === own);
    if (bare(shiftFormula(fixed, step, 0)) === bare(neighbour)) return { text: fixed, isRepeated: true };
  }
  // If no neighbour has the same formula, a sum of all records so far is assumed to keep its first row.
  const fixed = changeAreas(text, sheet.name, sheet.name, (area) => {
    const named = readNamed(area);
    const isSum = named?.isRange && !named.isTopFixed && named.top < row && named.bottom >= row - 1;
    return isSum ? area.replace(/\d+/, "$$$&") : area;
  });
  return { text: fixed, isRepeated: false };
}

/** Whether an area is a cell of the row above, or contains all rows so far. */
const isRunning = ({ top, bottom, isRange, isBottomFixed }: Named, row: number) =>
  !isBottomFixed && (isRange ? top < row && (bottom === row || bottom === row - 1) : bottom === row - 1);

/**
 * Whether a record takes this value over from the one above it, as the first reading of a meter is its last one of the
 * month before: "=D2" in C3. Unlike a total, the record then has a value of its own in that column.
 */
function isFromRecordAbove(named: Named, { sheet, row, column }: InCell): boolean {
  const own = sheet.cell(row, named.left);
  const hasOwn = (own?.value ?? own?.formula) !== undefined;
  return !named.isRange && isRunning(named, row) && named.left !== column && hasOwn;
}

/**
 * Whether a formula calculates something for its own record, as "=E2+C3-D3" does in row 3, so that other records can
 * have the same one.
 */
export function isOfRecord(place: InCell, { text, isRepeated } = asCopied(place)): boolean {
  const areas = ownAreas({ ...place, text });
  const moving = areas.filter(({ isTopFixed, isBottomFixed }) => !(isTopFixed && isBottomFixed));
  // If all rows are fixed, these are two equal totals below each other.
  if (isRepeated) return moving.length > 0 || areas.length === 0;
  const isHere = ({ top, bottom }: Named) => top === place.row && bottom === place.row;
  const saysOwn = /\[(#This Row\]|@)/i.test(text) || moving.some(({ bottom }) => bottom === place.row);
  if (!saysOwn && moving.length > 0 && moving.every((area) => isFromRecordAbove(area, place))) return true;
  // A sum that begins further above, while its neighbours have other formulas, is that of a quarter or of all records.
  const isBegun = ({ isRange, top }: Named) => !isRange || top >= place.row - 1;
  return saysOwn && moving.every((area) => isHere(area) || (isRunning(area, place.row) && isBegun(area)));
}

/** Whether a column contains a running value such as a balance, so that the last one is the result of all records. */
export function isCarriedOn(sheet: Sheet, row: number, column: number): boolean {
  const formula = sheet.cell(row, column)?.formula;
  if (!formula) return false;
  const place = { text: formula, sheet, row, column };
  const copied = asCopied(place);
  return isOfRecord(place, copied) && ownAreas({ ...place, text: copied.text }).some((area) => isRunning(area, row));
}

/** Whether a formula sums up the rows above `row`. */
export const sumsUp = (place: InCell, row = place.row) =>
  ownAreas(place).some(({ isRange, bottom }) => isRange && bottom === row - 1) && !isOfRecord(place);
