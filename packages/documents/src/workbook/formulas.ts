// Formulas as people write them, and as Excel stores them.
import { Problem } from "../problem.ts";
import { quoteSheets } from "./formula-text.ts";

/** Functions that are younger than the file format carry a mark in the file. */
const YOUNG = new Set(
  "AGGREGATE CONCAT IFS MAXIFS MINIFS SWITCH TEXTJOIN XLOOKUP XMATCH DAYS IFNA ISOWEEKNUM NUMBERVALUE XOR STDEV.P STDEV.S VAR.P VAR.S PERCENTILE.INC PERCENTILE.EXC QUARTILE.INC QUARTILE.EXC RANK.EQ RANK.AVG MODE.SNGL CEILING.MATH FLOOR.MATH NORM.DIST NORM.INV NORM.S.DIST NORM.S.INV COVARIANCE.P COVARIANCE.S FORECAST.LINEAR".split(
    " ",
  ),
);
/** Their results fill several cells, which takes more than a formula in the file. */
const SPILLING =
  /(?<![\w.])(FILTER|SORT|SORTBY|UNIQUE|SEQUENCE|RANDARRAY|LET|LAMBDA|MAP|REDUCE|VSTACK|HSTACK|TEXTSPLIT|TOCOL|TOROW|TAKE|DROP|CHOOSECOLS|CHOOSEROWS)\(/i;
const FUNCTION_NAME = /"(?:[^"]|"")*"|'(?:[^']|'')*'|(?<![\w.])([A-Z][A-Z0-9.]*)(?=\()/gi;

/** `written` is without its "=". */
export function storedFormula(written: string): string {
  const spilling = SPILLING.exec(written.replace(/"(?:[^"]|"")*"/g, '""'))?.[1];
  if (spilling)
    throw new Problem(`不能写入 ${spilling.toUpperCase()}：旧版 Excel 没有它。用 summary 或 tidy，或先算好再写值。`);
  return quoteSheets(written).replace(FUNCTION_NAME, (all, name?: string) =>
    name && YOUNG.has(name.toUpperCase()) ? `_xlfn.${all}` : all,
  );
}

export function shownFormula(stored: string): string {
  return stored.replace(/_xlfn\.(?:_xlws\.)?|_xlws\./g, "");
}
