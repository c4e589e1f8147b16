// Formulas as people write them.
import { shownColumns } from "./column-names.ts";
import { changeParts } from "./formula-text.ts";

/** `own` is the table in which the formula stands. People leave its name out. */
export function shownFormula(stored: string, own?: string): string {
  return changeParts(stored.replace(/_xlfn\.(?:_xlws\.)?|_xlws\./g, ""), ({ all, columns, table = "" }) => {
    if (!columns) return all;
    const shown = shownColumns(columns);
    const isOwn = shown.startsWith("[@") && table.toLowerCase() === own?.toLowerCase();
    return all.slice(0, -columns.length - (isOwn ? table.length : 0)) + shown;
  });
}
