// Records that are written right below a table: sums, charts and rules that end above them leave them out.
import { type Area, cellName, columnNumber } from "../addresses.ts";
import { changeAreas, formulaPlaces } from "../formula-places.ts";
import type { Sheet } from "../sheet.ts";
import { isBelowData } from "../table.ts";
import type { Workbook } from "../workbook.ts";

const EXAMPLES = 5;

/** The first row of the area that is still empty there, if there is something right above it. */
export function rowBelowData(sheet: Sheet, { top, left, bottom, right }: Area): number | undefined {
  const isFilled = (row: number) => {
    for (let column = left; column <= right; column++) {
      const { value, formula, inline } = sheet.cell(row, column) ?? {};
      if ((value ?? formula ?? inline) !== undefined) return true;
    }
    return false;
  };
  for (let row = top; row <= bottom; row++) if (!isFilled(row)) return row > 1 && isFilled(row - 1) ? row : undefined;
  return undefined;
}

export function tellLeftOut(workbook: Workbook, sheet: Sheet, { top, left, right }: Area): string {
  const last = top - 1;
  const found = new Set<string>();
  const texts = [...(sheet.rows.get(top)?.cells.values() ?? [])].map((cell) => workbook.text(cell).replace(/\s/g, ""));
  let isRecord = !isBelowData(texts);
  for (const place of formulaPlaces(workbook))
    changeAreas(place.text, sheet.name, place.sheet?.name, (area) => {
      const [first = 0, end = 0] = (area.match(/\d+/g) ?? []).map(Number);
      const [from = 0, to = from] = (area.match(/[A-Z]+/gi) ?? []).map(columnNumber);
      if (end !== last || first === end || to < left || from > right) return area;
      const { row = 0, column = 0 } = place;
      const isHere = place.sheet === sheet && row > 0;
      if (isHere && row === top) isRecord = false;
      // The sum of a running balance ends in its own row.
      else if (!isHere || row !== last || /\$\d+$/.test(area))
        found.add(row ? `${place.sheet!.name}!${cellName(row, column)}` : place.kind);
      return area;
    });
  if (!isRecord || found.size === 0) return "";
  const named = [...found].slice(0, EXAMPLES).join("、") + (found.size > EXAMPLES ? " 等" : "");
  return `。注意：${named} 引用的区域只到第 ${last} 行，不含新写的行`;
}
