// How formulas name sheets and cells, and how they read once these have moved or changed their names.
import { Problem } from "../problem.ts";
import { quotedSheet } from "./addresses.ts";

const NAME = String.raw`[\p{L}\p{N}_][\p{L}\p{N}_.]*`;
const AREA = String.raw`\$?[A-Z]{1,3}\$?\d{1,7}(?::\$?[A-Z]{1,3}\$?\d{1,7})?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d{1,7}:\$?\d{1,7}`;
/** Texts, names of a table's columns, cells of other files and errors such as "#REF!B2" are passed over. */
const PASSED = String.raw`"(?:[^"]|"")*"|\[[^\]]*\](?:${NAME}![$\w:]+)?|#(?:DIV\/0|[A-Z]+)![$\w:]*`;
const OWNER = String.raw`(?<![\p{L}\p{N}_.$])(?:('(?:[^']|'')+'|${NAME}(?::${NAME})?)!)`;
const OWNERS = new RegExp(`${PASSED}|${OWNER}`, "giu");
const AREAS = new RegExp(String.raw`${PASSED}|${OWNER}?(?<![\p{L}\p{N}_.$])(${AREA})(?![\p{L}\p{N}_.(!])`, "giu");

/** The sheet that is named before "!"; of several, as in "一月:三月", the first and the last one. */
const sheetsOf = (owner: string) => owner.replace(/^'|'$/g, "").replaceAll("''", "'").split(":");
const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

export function namesSheet(formula: string, sheet: string): boolean {
  return sheetsIn(formula).some((names) => names.some((name) => isSame(name, sheet)));
}

/** Returns the sheets that each reference names: only one, or the first and the last of several. */
export function sheetsIn(formula: string): string[][] {
  return [...formula.matchAll(OWNERS)].flatMap(([, owner]) => (owner ? [sheetsOf(owner)] : []));
}

/** Names that would be read as something else, such as a number or a cell. */
const UNCLEAR = /^(\d|[A-Z]{1,3}\d+$|R\d*(C\d*)?$|C\d*$|TRUE$|FALSE$)/i;

/** A formula as Excel reads it, with quotes around the names of sheets that need them. */
export function quoteSheets(formula: string): string {
  return formula.replace(OWNERS, (all, owner?: string) => {
    if (!owner || owner.startsWith("'") || !owner.split(":").some((name) => UNCLEAR.test(name))) return all;
    return `${quotedSheet(owner)}!`;
  });
}

export function renameInFormula(formula: string, from: string, to: string): string {
  return formula.replace(OWNERS, (all, owner?: string) => {
    if (!owner) return all;
    const names = sheetsOf(owner);
    if (!names.some((name) => isSame(name, from))) return all;
    return `${quotedSheet(names.map((name) => (isSame(name, from) ? to : name)).join(":"))}!`;
  });
}

/** A formula as it reads once its references to a sheet are changed. `own` is the sheet where it stands. */
export function changeAreas(formula: string, sheet: string, own: string | undefined, change: (area: string) => string) {
  return formula.replace(AREAS, (all, owner?: string, area?: string) => {
    const meant = owner ? sheetsOf(owner) : [own ?? ""];
    if (!area || meant.length > 1 || !isSame(meant[0]!, sheet)) return all;
    return all.slice(0, all.length - area.length) + change(area);
  });
}

/** An area as it reads after `count` rows have come in before the row `from`. */
export function moveRows(area: string, from: number, count: number): string {
  return area.replace(/\d+/g, (row) => {
    const moved = Number(row) >= from ? Number(row) + count : Number(row);
    if (moved > 1_048_576 && Number(row) < 1_048_576) throw new Problem("工作表最下面放不下这么多行。");
    return String(Math.min(moved, 1_048_576));
  });
}
