// What refers to a table's records when new ones come in: the next balance builds on them, and totals, reports and charts
// take them in.
import { type Area, cellName } from "./addresses.ts";
import type { Cell } from "./cells.ts";
import { changeAreas, type FormulaPlace, formulaPlaces, moveRows } from "./formula-places.ts";
import {
  areasNamed,
  asCopied,
  type Copied,
  type InCell,
  isCarriedOn,
  isOfRecord,
  type Named,
  sumsUp,
} from "./record-formulas.ts";
import type { Sheet } from "./sheet.ts";
import { findTable, isBelowData } from "./table.ts";
import type { Workbook } from "./workbook.ts";

export interface NewRows {
  sheet: Sheet;
  /** The first of them. */
  from: number;
  /** How far they push down what stood there. */
  moved: number;
  /** How many of them hold records, or will. A total or a note is none. */
  records: number;
  /** The columns in which the records say something. */
  filled: ReadonlySet<number>;
  /** Where they don't reach over the whole sheet. */
  columns?: Pick<Area, "left" | "right">;
}

const isInCell = (place: FormulaPlace): place is FormulaPlace & InCell => place.row !== undefined;

function withRows(area: string, top: number, bottom: number): string {
  const [first = "", last] = area.split(":");
  const start = first.replace(/\d+/, String(top));
  return last === undefined ? start : `${start}:${last.replace(/\d+/, String(bottom))}`;
}

const isFilled = ({ value, formula, inline }: Cell) => (value ?? formula ?? inline) !== undefined;

export const isEmptyRow = (sheet: Sheet, row: number, left = 1, right = Number.POSITIVE_INFINITY) =>
  ![...(sheet.rows.get(row)?.cells ?? [])].some(
    ([column, cell]) => column >= left && column <= right && isFilled(cell),
  );

/** A total may stand below an empty row. */
function nextFilled(sheet: Sheet, from: number): number | undefined {
  let next: number | undefined;
  for (const row of sheet.rows.keys())
    if (row >= from && row < (next ?? Number.POSITIVE_INFINITY) && !isEmptyRow(sheet, row)) next = row;
  return next;
}

/** Whether a row holds a total or a note. */
export function isBelowRecords(workbook: Workbook, sheet: Sheet, row: number): boolean {
  const cells = [...(sheet.rows.get(row)?.cells ?? [])];
  return (
    isBelowData(cells.map(([, cell]) => workbook.text(cell).replace(/\s/g, ""))) ||
    cells.some(([column, { formula: text }]) => text !== undefined && sumsUp({ text, sheet, row, column }))
  );
}

/** Tells whether the records of a table begin in a row, below its names or another text. `first` is sure to be such a row. */
function findBeginnings(workbook: Workbook, sheet: Sheet, first: number): (row: number) => boolean {
  const hasNumbers = (row: number) =>
    [...(sheet.rows.get(row)?.cells.values() ?? [])].some(
      (cell) => cell.formula !== undefined || typeof workbook.value(cell) === "number",
    );
  return (row) => row <= first || (hasNumbers(row) && !hasNumbers(row - 1));
}

export interface Followers {
  /** What takes the new records in, as people know it, beside the table's own formulas. */
  grown: string[];
  /** What ends right beside them. */
  missed: string[];
  /** Whether the table's own formulas do, such as its total. */
  hasTotal: boolean;
  /** The row that the new ones should look like. A table's names are no model for its first record. */
  model: number | undefined;
  write(isMeant?: (place: FormulaPlace) => boolean): void;
}

/** What names cells of the sheet, and how it will read. Asked before the rows are there. */
export function findFollowers(workbook: Workbook, rows: NewRows): Followers {
  const { sheet, from, moved, records, filled, columns } = rows;
  const last = from - 1;
  // Where nothing moves, only what names the last row can change.
  const places = formulaPlaces(workbook).filter(({ text }) => moved > 0 || text.includes(String(last)));
  const first = sheet.used ? findTable(workbook, sheet).first : 0;
  const isBeginning = findBeginnings(workbook, sheet, first);
  const [grown, missed] = [new Set<string>(), new Set<string>()];
  const next = nextFilled(sheet, from);
  const isNext = (place: FormulaPlace): place is FormulaPlace & InCell =>
    isInCell(place) && place.sheet === sheet && place.row === next;

  /** Where the areas begin that the total below the new rows sums up. */
  const totalled = new Set<number>();
  /** Whether that row repeats what the last record carries on, as a closing balance does. */
  let isClosed = false;
  for (const place of places) {
    if (!isNext(place) || isOfRecord(place)) continue;
    for (const named of areasNamed(place.text, sheet.name, sheet.name)) {
      if (named?.bottom !== last) continue;
      if (named.isRange) totalled.add(named.top);
      else isClosed ||= isCarriedOn(sheet, last, named.left);
    }
  }
  const isAtEnd =
    Boolean(columns) || next !== from || totalled.size > 0 || isClosed || isBelowRecords(workbook, sheet, from);
  const isFirst = !isAtEnd && isBeginning(from);
  /** Whether nothing of the table stands above an area. */
  function isWhole({ top, left, right }: Named): boolean {
    if (totalled.has(top)) return true;
    let row = top;
    while (isAtEnd && !isBeginning(row)) if (!isEmptyRow(sheet, --row, left, right)) return false;
    return isAtEnd;
  }
  let hasTotal = false;
  const moveRow = (row: number) => (row >= from ? row + moved : row);

  const isBeside = (named: Named | undefined): named is Named => {
    if (!named || records === 0) return false;
    const { top, bottom, left, right } = named;
    const isApart = columns && (left > columns.right || right < columns.left);
    return !isApart && (top === from || bottom === last || (top < from && bottom > last));
  };

  function follow(place: FormulaPlace, area: string, named: Named, copied: Copied | undefined): string {
    const plain = moveRows(area, from, moved);
    const { top, bottom, left, right, isRange, isBottomFixed } = named;
    const isHere = place.sheet === sheet;
    if (isInCell(place) && copied && !isBottomFixed) {
      if (isHere && isOfRecord(place, copied)) return followInRecord(place, area, named);
      if (!isHere && copied.isRepeated) {
        // A list of its own that follows this one row by row.
        if (bottom === last && isAtEnd) tell(missed, place);
        return plain;
      }
    }
    const isTall = isRange && (top < bottom || left === right);
    if (isTall && (bottom === last ? isWhole(named) : top === from && isFirst)) {
      if (isHere && isInCell(place)) hasTotal = true;
      else tell(grown, place);
      return bottom === last ? withRows(area, top, last + records) : withRows(area, top, bottom + moved);
    }
    const isClosing = !isRange && bottom === last && isAtEnd && isCarriedOn(sheet, last, left);
    if (isClosing && isNext(place) && filled.has(left)) return withRows(area, last + records, last + records);
    if (isClosing || (top < bottom && (bottom === last || top === from))) tell(missed, place);
    return plain;
  }

  /** A record's own formula goes on to mean its row, the one beside it, or as many rows up to it as before. */
  function followInRecord({ row }: InCell, area: string, { top, bottom, left, isRange, isTopFixed }: Named): string {
    const plain = moveRows(area, from, moved);
    if (!isRange) {
      if (row === from && bottom === last && filled.has(left)) return withRows(area, last + moved, last + moved);
      // Where the newest record stands first.
      return row === last && top === from && filled.has(left) ? area : plain;
    }
    if (row < from) return plain;
    if (isTopFixed) return withRows(area, top === from && isFirst && top < row ? top : moveRow(top), bottom + moved);
    const isWindow = top < from && bottom <= row && filled.size > 0;
    return isWindow ? withRows(area, top + moved, bottom + moved) : plain;
  }

  /** Cells are named by the places that they get. */
  function tell(list: Set<string>, place: FormulaPlace): void {
    const row = place.sheet === sheet ? moveRow(place.row ?? 0) : place.row;
    if (isInCell(place)) list.add(`${place.sheet.name}!${cellName(row!, place.column)}`);
    else if (!place.isOfSheet) list.add(place.name ?? place.kind);
  }

  const hasOneRecord = records > 0 && isBeginning(last);
  const changes = places.flatMap((place) => {
    const text = hasOneRecord && isNext(place) ? withRange(place.text, last) : place.text;
    const isTouched = areasNamed(text, sheet.name, place.sheet?.name).some(isBeside);
    const copied = isTouched && isInCell(place) ? asCopied({ ...place, text }) : undefined;
    const areas = isTouched ? areasNamed(copied?.text ?? text, sheet.name, place.sheet?.name) : [];
    const changed = changeAreas(text, sheet.name, place.sheet?.name, (area) => {
      const named = areas.shift();
      return isBeside(named) ? follow(place, area, named, copied) : moveRows(area, from, moved);
    });
    return changed === place.text ? [] : { place, changed };
  });
  return {
    grown: [...grown],
    missed: [...missed],
    hasTotal,
    model: isFirst ? from : from === first ? undefined : last,
    write(isMeant = () => true) {
      for (const { place, changed } of changes) if (isMeant(place)) place.write(changed);
    },
  };
}

/** The total of a table with a single record may name just that: "SUM(B2)". */
const withRange = (formula: string, row: number) =>
  formula.replace(/\bSUM\((\$?[A-Z]{1,3}\$?(\d+))\)/gi, (all, cell, at) =>
    Number(at) === row ? `SUM(${cell}:${cell})` : all,
  );
