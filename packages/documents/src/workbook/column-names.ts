// How formulas name the columns of a table that was made with Ctrl+T. People write "[@单价]" for the one in their row, which
// the file knows as "订单[[#This Row],[单价]]".
import { changeParts } from "./formula-text.ts";

/** A name, or a word such as "#All". "'" stands before signs that mean something themselves. */
const ITEM = /\[((?:[^[\]']|'.)+)\]/gs;
const ROW = "#This Row";
const NEEDS_BRACKETS = /[^\p{L}\p{N}_]/u;

/** Names are the same in whatever case, and formulas don't show the spaces at their ends. */
export const columnKey = (name: string) => name.trim().toLowerCase();
const plain = (item: string) => item.replace(/'(.)/gs, "$1");
const isWord = (item: string) => item.startsWith("#");

/** As the file has it. */
export function storedColumns(written: string): string {
  const [, inRow] = /^\[\s*@\s*(.*?)\s*\]$/s.exec(written) ?? [];
  if (inRow === undefined) return written;
  if (!inRow) return `[${ROW}]`;
  return `[[${ROW}],${inRow.startsWith("[") ? inRow : `[${inRow}]`}]`;
}

/** As people write it. */
export function shownColumns(stored: string): string {
  if (stored.toLowerCase() === `[${ROW}]`.toLowerCase()) return "[@]";
  const [, inRow] = /^\[\s*\[#This Row\]\s*,\s*(.*)\]$/is.exec(stored) ?? [];
  if (inRow === undefined) return stored;
  const single = inRow.slice(1, -1);
  return NEEDS_BRACKETS.test(single) ? `[@${inRow}]` : `[@${single}]`;
}

/** A formula for the parser, which reads names such as "单价'[元']" only between two brackets. */
export function withBothBrackets(formula: string): string {
  if (!/\[.*'/s.test(formula)) return formula;
  return changeParts(formula, ({ all, columns }) =>
    columns?.includes("'") && !columns.startsWith("[[") ? `${all.slice(0, -columns.length)}[${columns}]` : all,
  );
}

/** The columns that are named between the brackets. */
export function columnsIn(stored: string): string[] {
  return Array.from(stored.matchAll(ITEM), ([, item = ""]) => item).flatMap((item) =>
    isWord(item) ? [] : plain(item),
  );
}

/** A formula as it reads once columns of a table have other names. `names` has the new ones, by the keys of the old. */
export function renameColumns(formula: string, table: string, names: ReadonlyMap<string, string>): string {
  return changeParts(formula, ({ all, owner, table: named, columns }) => {
    if (!columns || owner || named?.toLowerCase() !== table.toLowerCase()) return all;
    const renamed = columns.replace(ITEM, (same, item: string) => {
      const name = isWord(item) ? undefined : names.get(columnKey(plain(item)));
      return name === undefined ? same : `[${name.replace(/[[\]#']/g, "'$&")}]`;
    });
    return named + renamed;
  });
}
