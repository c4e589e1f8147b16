// A number in place of a sum or product stays as it is when the data change.
import { type Area, cellName, isInside, isTogether } from "@velmora/documents/workbook/addresses.ts";
import type { Cell } from "@velmora/documents/workbook/cells.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { areasNamed } from "./record-formulas.ts";

/**
 * Returns the cells whose formulas were replaced by numbers. `formulas` has these by their cells, and `written` are the cells
 * with new ones.
 */
export function findFixed(
  workbook: Workbook,
  formulas: ReadonlyMap<Cell, string>,
  written: ReadonlySet<Cell>,
): string[] {
  return (formulas.size > 0 ? workbook.sheets : []).flatMap((sheet) => {
    const read = (text: string) => areasNamed(text, sheet.name, sheet.name).filter((area) => area !== undefined);
    const all = [...sheet.rows].flatMap(([row, { cells }]) =>
      [...cells].map(([column, cell]) => ({ row, column, cell })),
    );
    const lines = new Map<string, { row: number; column: number; named: Area[] }[]>();
    for (const { row, column, cell } of all) {
      if (!cell.formula || !written.has(cell)) continue;
      const place = { row, column, named: read(cell.formula) };
      for (const line of [`row ${row}`, `column ${column}`]) {
        const places = lines.get(line) ?? [];
        places.push(place);
        lines.set(line, places);
      }
    }
    return all.flatMap(({ row, column, cell }) => {
      const text = cell.formula ? undefined : formulas.get(cell);
      if (!text) return [];
      const named = read(text);
      // "=D2*0.06" is no total.
      const summed = named.length > 1 || named[0]?.isRange ? named : [];
      // A new record or month was written over a total, and the total below it or on its right: that sums up both.
      const isMoved = [`row ${row}`, `column ${column}`]
        .flatMap((line) => lines.get(line) ?? [])
        .some(
          (place) =>
            (place.row > row || place.column > column) &&
            place.named.some((area) => isInside(area, row, column)) &&
            place.named.some((area) => summed.some((own) => isTogether(area, own))),
        );
      return isMoved ? [] : `${sheet.name}!${cellName(row, column)}`;
    });
  });
}
