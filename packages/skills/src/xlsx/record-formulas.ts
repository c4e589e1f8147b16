// What a formula in a table says of its record: of its own row, of the one beside it, or of all that there are so far. People
// type such formulas with or without "$", so their neighbours tell which rows stay.
import { type Area, columnNumber, fixRows, rowsNamed, shiftFormula } from "@velmora/documents/workbook/addresses.ts";
import { changeAreas } from "@velmora/documents/workbook/formula-text.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { FormulaPlace } from "./formula-places.ts";

export type InCell = Pick<FormulaPlace, "text"> & { sheet: Sheet; row: number; column: number };

export interface Named extends Area {
  isRange: boolean;
  isTopFixed: boolean;
  isBottomFixed: boolean;
}

/** Only of cells: a table doesn't grow into whole columns or rows, such as the names that each printed page repeats. */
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

/** What a formula names on a sheet, in its order. `own` is the sheet where it stands. */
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
  /** With "$" before all rows that stay when the formula is copied down. */
  text: string;
  /** Whether the row above or below says the same of itself. */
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
  // Alone, a sum of all so far keeps its beginning.
  const fixed = changeAreas(text, sheet.name, sheet.name, (area) => {
    const named = readNamed(area);
    const isSum = named?.isRange && !named.isTopFixed && named.top < row && named.bottom >= row - 1;
    return isSum ? area.replace(/\d+/, "$$$&") : area;
  });
  return { text: fixed, isRepeated: false };
}

/** Whether an area is a value of the row above, or all that there is so far. */
const isRunning = ({ top, bottom, isRange, isBottomFixed }: Named, row: number) =>
  !isBottomFixed && (isRange ? top < row && (bottom === row || bottom === row - 1) : bottom === row - 1);

/** Whether a formula says something of its own record, as "=E2+C3-D3" does in row 3, so that others could say the same. */
export function isOfRecord(place: InCell, { text, isRepeated } = asCopied(place)): boolean {
  const areas = ownAreas({ ...place, text });
  const moving = areas.filter(({ isTopFixed, isBottomFixed }) => !(isTopFixed && isBottomFixed));
  // Two totals may say the same below each other.
  if (isRepeated) return moving.length > 0 || areas.length === 0;
  const isHere = ({ top, bottom }: Named) => top === place.row && bottom === place.row;
  const saysOwn = /\[(#This Row\]|@)/i.test(text) || moving.some(({ bottom }) => bottom === place.row);
  // Where others stand above it that say something else, a sum is one of a quarter, or of all.
  const isBegun = ({ isRange, top }: Named) => !isRange || top >= place.row - 1;
  return saysOwn && moving.every((area) => isHere(area) || (isRunning(area, place.row) && isBegun(area)));
}

/** Whether a column carries something on from record to record, so that its last value stands for all of them. */
export function isCarriedOn(sheet: Sheet, row: number, column: number): boolean {
  const formula = sheet.cell(row, column)?.formula;
  if (!formula) return false;
  const place = { text: formula, sheet, row, column };
  const copied = asCopied(place);
  return isOfRecord(place, copied) && ownAreas({ ...place, text: copied.text }).some((area) => isRunning(area, row));
}

/** Whether a formula sums up what stands above `row`. */
export const sumsUp = (place: InCell, row = place.row) =>
  ownAreas(place).some(({ isRange, bottom }) => isRange && bottom === row - 1) && !isOfRecord(place);
