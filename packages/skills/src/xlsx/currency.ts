// In which currency amounts are. Mostly only the format of their cells says it, so who reads the numbers would add dollars to
// yuan.
import { type Area, areaName } from "@velmora/documents/workbook/addresses.ts";
import type { Cell } from "@velmora/documents/workbook/cells.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { areasNamed } from "./record-formulas.ts";
import { type Column, columnCells, type Table } from "./table.ts";

const YUAN = "人民币";
const UNKNOWN = "没标明的";
/** The usual sign of each currency, and what else people write for it. */
const NAMES: [sign: string, others: RegExp][] = [
  [YUAN, /^((CN)?[¥￥]|元|RMB|CNY|人民币)$/i],
  ["$", /^((US)?\$|USD|美[元金])$/i],
  ["€", /^(EUR|欧元)$/i],
  ["£", /^(GBP|英镑)$/i],
  ["HK$", /^(HKD|港[元币])$/i],
  ["日元", /^(JP[¥￥]|JPY|円)$/i],
];
const CODES = new Set(Intl.supportedValuesOf("currency"));
const known = new Map<string, string | undefined>();

/** The currency that a number format shows, such as "€" for `#,##0.00 [$€-407]`. */
export function currencyOf(format: string): string | undefined {
  if (!known.has(format)) known.set(format, readCurrency(format));
  return known.get(format);
}

function readCurrency(format: string): string | undefined {
  const [section = ""] = format.split(";");
  const [, own, place = ""] = /\[\$([^\]-]+)(?:-([^\]]*))?\]/.exec(section) ?? [];
  // Yen have the same sign as yuan.
  if (own && /411$|^ja/i.test(place)) return "日元";
  const plain = section.replace(/\[[^\]]*\]|[_*]./g, "").replace(/["\\]/g, "");
  const sign = own?.trim() ?? /[A-Z]*\p{Sc}|[美欧港日韩澳加新]?元|[港台]币|美金|英镑|人民币/u.exec(plain)?.[0];
  const code = plain.match(/[A-Z]{3}/g)?.find((letters) => CODES.has(letters));
  const found = sign ?? code;
  return NAMES.find(([, others]) => found && others.test(found))?.[0] ?? found;
}

/** The format for an amount that was written with the sign of a currency, such as "€620" or "1,500.00 $". */
export function moneyFormat(text: string): string | undefined {
  const [sign] = /[¥￥€£]|(?:HK|US)?\$/.exec(text) ?? [];
  return sign && (text.trim().endsWith(sign) ? `#,##0.00 "${sign}"` : `"${sign}"#,##0.00`);
}

/** The same, unless it is that of yuan, which nobody misses. */
export const foreignFormat = (text: string) => (/[¥￥]/.test(text) ? undefined : moneyFormat(text));

/** The unit that the sign in an amount stands for. */
export const signIn = (text: string) =>
  ({ "¥": "元", "￥": "元", $: "美元", "€": "欧元" })[/[¥￥$€]/.exec(text)?.[0] ?? ""];

const MOST_AREAS = 12;

/** Where there are amounts in other currencies than yuan, such as "C3 是 €" and "C4:D9 是 $". */
export function tellForeign(workbook: Workbook, sheet: Sheet, { top, left, bottom, right }: Area): string[] {
  const areas = new Map<string, Area[]>();
  for (let column = left; column <= right; column++) {
    const runs: (Area & { sign: string })[] = [];
    for (let row = top; row <= bottom; row++) {
      const cell = sheet.cell(row, column);
      if (typeof workbook.value(cell) !== "number") continue;
      const sign = signAt(workbook, cell) ?? YUAN;
      const last = runs.at(-1);
      if (last?.sign === sign) last.bottom = row;
      else runs.push({ sign, top: row, left: column, bottom: row, right: column });
    }
    for (const { sign, ...run } of runs) {
      if (sign === YUAN) continue;
      const found = areas.get(sign) ?? [];
      areas.set(sign, found);
      const beside = found.find(
        (area) => area.right === column - 1 && area.top === run.top && area.bottom === run.bottom,
      );
      if (beside) beside.right = column;
      else found.push(run);
    }
  }
  return [...areas].map(([sign, found]) => {
    const names = found.slice(0, MOST_AREAS).map((area) => areaName(area));
    return `${names.join("、")}${found.length > MOST_AREAS ? ` 等 ${found.length} 处` : ""} 是 ${sign}`;
  });
}

function signAt(workbook: Workbook, cell: Cell | undefined): string | undefined {
  return typeof workbook.value(cell) === "number" ? currencyOf(workbook.styles.numberFormat(cell?.style)) : undefined;
}

/** The currencies of a column's amounts, with a cell for each. */
function currenciesIn(workbook: Workbook, table: Table, column: Column): Map<string, Cell> {
  const found = new Map<string, Cell>();
  for (const { cell } of columnCells(table, column)) {
    if (typeof workbook.value(cell) !== "number" || workbook.isDate(cell)) continue;
    // Below an amount with a sign, others without one are often the same. Above it, they are rather yuan.
    const sign = signAt(workbook, cell) ?? (found.size === 0 ? UNKNOWN : undefined);
    if (sign && !found.has(sign)) found.set(sign, cell!);
  }
  return found;
}

/** The format of a column whose amounts are all in the same foreign currency. */
export function foreignFormatOf(workbook: Workbook, table: Table, column: Column): string | undefined {
  const [[sign, cell] = [], ...others] = currenciesIn(workbook, table, column);
  const isForeign = others.length === 0 && sign !== YUAN && sign !== UNKNOWN;
  return cell && isForeign ? workbook.styles.numberFormat(cell.style) : undefined;
}

/** Warns of columns with amounts in several currencies, whose sums mean nothing. */
export function tellMixed(workbook: Workbook, table: Table): string[] {
  return table.columns.flatMap((column) => {
    const signs = [...currenciesIn(workbook, table, column).keys()];
    // Without a sign, amounts beside yuan are yuan.
    return signs.length > 1 && signs.some((sign) => sign !== YUAN && sign !== UNKNOWN)
      ? [`注意：“${column.name}”里有几种货币（${signs.join("、")}），不能直接相加：按货币分开，或先换算成一种`]
      : [];
  });
}

/** Warns of a written sum of amounts in several currencies, which shows the sign of only one of them. */
export function tellMixedSum(workbook: Workbook, sheet: Sheet, formulas: readonly unknown[]): string {
  // Mostly there is only one. Each of many running sums would look at all rows above it.
  if (!sheet.used || signsWithin(workbook, sheet, sheet.used).length < 2) return "";
  for (const formula of formulas) {
    if (typeof formula !== "string" || !/^=.*\bSUM\(/i.test(formula)) continue;
    for (const area of areasNamed(formula.slice(1), sheet.name, sheet.name)) {
      const signs = area ? signsWithin(workbook, sheet, area) : [];
      if (signs.length > 1)
        return `。注意：${formula} 把几种货币（${signs.join("、")}）直接相加了：按货币分开，或先换算成一种`;
    }
  }
  return "";
}

function signsWithin(workbook: Workbook, sheet: Sheet, { top, left, bottom, right }: Area): string[] {
  const signs = new Set<string>();
  for (const [row, { cells }] of sheet.rows) {
    if (row < top || row > bottom) continue;
    for (const [column, cell] of cells) {
      // New formulas have no value yet.
      const isAmount = cell.formula !== undefined || typeof workbook.value(cell) === "number";
      const sign =
        column >= left && column <= right && isAmount && currencyOf(workbook.styles.numberFormat(cell.style));
      if (sign) signs.add(sign);
    }
  }
  return [...signs];
}
