// How formulas name sheets and cells, and how they read once these have moved or changed their names.
import { Problem } from "../problem.ts";
import { columnName, columnNumber, quotedSheet } from "./addresses.ts";

/** All signs of other scripts count. \p{L} would take twice the time, and long sheets have many formulas. */
const LETTER = String.raw`\w\u00a1-\u2fff\u3001-\uffff`;
const NAME = `[${LETTER}][${LETTER}.]*`;
const CELLS = String.raw`\$?[A-Z]{1,3}\$?\d{1,7}(?::\$?[A-Z]{1,3}\$?\d{1,7})?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d{1,7}:\$?\d{1,7}`;
/** What stands before "!": sheets, also those of another file as in "[1]表!A2", and what is left of a deleted one: "#REF!A2". */
const OWNER = String.raw`'(?:[^']|'')+'|(?:\[[^\]]*\])?${NAME}(?::${NAME})?|\[[^\]]*\]|#REF`;
/** The names of a table's columns, as in "订单[[#This Row],[Q1]]". */
const COLUMNS = String.raw`\[(?:[^\[\]']|'.|\[(?:[^\[\]']|'.)*\])*\]`;
/** Texts, names and columns are taken whole, so that no cell is found inside them. */
const PARTS = new RegExp(
  String.raw`"(?:[^"]|"")*"|(?:(${OWNER})!)?(?:(${CELLS})(?![${LETTER}.(!])|(${NAME})?(${COLUMNS})|(${NAME})(?=\()|${NAME}|#[A-Z\/\d]+[!?]?)|@`,
  "gi",
);

/** A text, a name or a reference in a formula, or the "@" with which people ask for a single value. */
export interface Part {
  all: string;
  /** What the formula has before "!", if it says so. */
  owner?: string;
  /** Cells, such as "$B2:C9". */
  area?: string;
  /** The columns of a table, with their brackets, and the table's name, if the formula says it. */
  columns?: string;
  table?: string;
  /** The name of a function. */
  call?: string;
}

/** The one way to find references and names in formulas. */
export function changeParts(formula: string, change: (part: Part) => string): string {
  return formula.replace(PARTS, (all, owner, area, table, columns, call) =>
    change({ all, owner, area, table, columns, call }),
  );
}

const inAreas = (formula: string, change: (area: string, owner: string | undefined) => string) =>
  changeParts(formula, ({ all, owner, area }) => (area ? all.slice(0, -area.length) + change(area, owner) : all));

const inOwners = (formula: string, change: (owner: string) => string) =>
  formula.includes("!")
    ? changeParts(formula, ({ all, owner }) => (owner ? change(owner) + all.slice(owner.length) : all))
    : formula;

const isInOtherFile = (owner: string) => owner.includes("[");

/** The sheet of this file that is named before "!"; of several, as in "一月:三月", the first and the last one. */
const sheetsOf = (owner: string) =>
  isInOtherFile(owner) ? [] : owner.replace(/^'|'$/g, "").replaceAll("''", "'").split(":");
const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

export function namesSheet(formula: string, sheet: string): boolean {
  return sheetsIn(formula).some((names) => names.some((name) => isSame(name, sheet)));
}

/** Returns the sheets that each reference names: only one, or the first and the last of several. */
export function sheetsIn(formula: string): string[][] {
  return ownersIn(formula).map(sheetsOf);
}

export function namesOtherFile(formula: string): boolean {
  return ownersIn(formula).some(isInOtherFile);
}

const ownersIn = (formula: string) =>
  formula.includes("!") ? [...formula.matchAll(PARTS)].flatMap(([, owner]) => owner ?? []) : [];

/** Names that would be read as something else, such as a number or a cell. */
const UNCLEAR = /^(\d|[A-Z]{1,3}\d+$|R\d*(C\d*)?$|C\d*$|TRUE$|FALSE$)|[^\p{L}\p{N}_.]/iu;

/** A formula as Excel reads it, with quotes around the names of sheets that need them. */
export function quoteSheets(formula: string): string {
  return inOwners(formula, (owner) =>
    /^['[#]/.test(owner) || !owner.split(":").some((name) => UNCLEAR.test(name)) ? owner : quotedSheet(owner),
  );
}

export function renameInFormula(formula: string, from: string, to: string): string {
  return inOwners(formula, (owner) => {
    const names = sheetsOf(owner);
    if (!names.some((name) => isSame(name, from))) return owner;
    return quotedSheet(names.map((name) => (isSame(name, from) ? to : name)).join(":"));
  });
}

/** A formula as it reads once its references to a sheet are changed. `own` is the sheet where it stands. */
export function changeAreas(formula: string, sheet: string, own: string | undefined, change: (area: string) => string) {
  return inAreas(formula, (area, owner) => {
    const meant = owner ? sheetsOf(owner) : [own ?? ""];
    return meant.length === 1 && isSame(meant[0]!, sheet) ? change(area) : area;
  });
}

/** A formula as it reads when it is copied so many rows down and columns to the right. */
export const shiftFormula = (formula: string, rows: number, columns: number) => copiesOf(formula)(rows, columns);

/** The same for a formula that is copied often. */
export function copiesOf(formula: string): (rows: number, columns: number) => string {
  const moving: { column?: number; row?: number }[] = [];
  const marked = inAreas(formula, (area) =>
    area.replace(/(\$?)(?:([A-Z]+)|(\d+))/gi, (all, fixed, column, row) => {
      if (fixed) return all;
      moving.push(column ? { column: columnNumber(column) } : { row: Number(row) });
      return "\0";
    }),
  );
  const texts = marked.split("\0");
  return (rows, columns) =>
    texts.reduce((copy, text, index) => {
      const { column, row = 0 } = moving[index - 1]!;
      return copy + (column === undefined ? row + rows : columnName(column + columns)) + text;
    });
}

const ROWS = /(\$?)(\d+)/g;

/** The rows that a formula names, in its order. */
export function rowsNamed(formula: string): { row: string; isFixed: boolean }[] {
  const areas = [...formula.matchAll(PARTS)].flatMap(([, , area]) => area ?? []);
  return areas.flatMap((area) =>
    Array.from(area.matchAll(ROWS), ([, fixed, row = ""]) => ({ row, isFixed: fixed === "$" })),
  );
}

/** A formula with "$" before some of its rows, so that they stay when it is copied. */
export function fixRows(formula: string, isMeant: (row: string, index: number) => boolean): string {
  let index = 0;
  return inAreas(formula, (area) =>
    area.replace(ROWS, (all, fixed, row) => (isMeant(row, index++) && !fixed ? `$${row}` : all)),
  );
}

/** An area as it reads after `count` rows have come in before the row `from`. */
export function moveRows(area: string, from: number, count: number): string {
  return area.replace(/\d+/g, (row) => {
    const moved = Number(row) >= from ? Number(row) + count : Number(row);
    if (moved > 1_048_576 && Number(row) < 1_048_576) throw new Problem("工作表最下面放不下这么多行。");
    return String(Math.min(moved, 1_048_576));
  });
}
