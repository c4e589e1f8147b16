// Finds reports, charts and the like that left out the last records of a table before new ones came: somebody has written
// their areas by hand and forgotten them since. They aren't extended, since a part may be meant, but named.

import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { type FormulaPlace, formulaPlaces, nameOfPlace } from "./formula-places.ts";
import { nameSome } from "./insert-rows.ts";
import { isBelowRecords, isEmptyRow } from "./new-records.ts";
import { areasNamed, asCopied, type Named } from "./record-formulas.ts";
import type { Table } from "./table.ts";

/** `fresh` are the rows of the new records. */
export function tellShort(workbook: Workbook, { sheet, first, last }: Table, fresh: readonly number[]): string[] {
  const before = fresh[0]! - 1;
  if (fresh.at(-1) !== last || before <= first) return [];
  const found: { place: FormulaPlace; area: Named }[] = [];
  const tops = new Set<number>();
  for (const place of formulaPlaces(workbook)) {
    const isRecord = place.sheet === sheet && place.row !== undefined && place.row >= first && place.row <= last;
    if (isRecord || place.isOfSheet) continue;
    for (const area of areasNamed(place.text, sheet.name, place.sheet?.name)) {
      if (!area) continue;
      tops.add(area.top);
      const isShort = area.top <= first && area.bottom > Math.max(first, area.top) && area.bottom < before;
      const next = area.bottom + 1;
      // Above a total, an area is whole. What is written further down are notes.
      const isWhole = isEmptyRow(sheet, next, area.left, area.right) || isBelowRecords(workbook, sheet, next);
      if (isShort && !isWhole) found.push({ place, area });
    }
  }
  // Where another formula goes on below, each is for a part, such as a quarter.
  const short = found.filter(({ place, area }) => !tops.has(area.bottom + 1) && !isSoFar(place, sheet.name, area));
  const names = new Set(short.map(({ place }) => nameOfPlace(place)));
  return names.size > 0
    ? [`注意：${nameSome(names)} 引用的区域原来就没到 ${sheet.name} 的最后一条记录，也不含新行，要核对`]
    : [];
}

/** Whether the formula is one of a list, each of which includes one record more. */
function isSoFar(place: FormulaPlace, sheet: string, { bottom }: Named): boolean {
  const { sheet: own, row, column } = place;
  if (!own || row === undefined || column === undefined) return false;
  const { text, isRepeated } = asCopied({ text: place.text, sheet: own, row, column });
  return isRepeated && areasNamed(text, sheet, own.name).some((area) => area?.bottom === bottom && !area.isBottomFixed);
}
