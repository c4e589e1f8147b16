// Formulas that somebody has written, as Excel stores them. What it couldn't read is refused, since it calls such files damaged.
import { parse, tokenize } from "@cj-tech-master/excelts/formula";
import { cutText } from "@velmora/shared/utils/cut-text.ts";
import { Problem } from "../problem.ts";
import { columnKey, columnsIn, storedColumns } from "./column-names.ts";
import { changeParts, quoteSheets } from "./formula-text.ts";
import type { OwnTable } from "./own-tables.ts";

/** Functions that are younger than the file format. In the file, they have a mark before their names. */
const YOUNG = new Set(
  `ACOT ACOTH AGGREGATE ARABIC ARRAYTOTEXT BASE BETA.DIST BETA.INV BINOM.DIST BINOM.DIST.RANGE BINOM.INV BITAND BITLSHIFT
  BITOR BITRSHIFT BITXOR CEILING.MATH CEILING.PRECISE CHISQ.DIST CHISQ.DIST.RT CHISQ.INV CHISQ.INV.RT CHISQ.TEST COMBINA
  CONCAT CONFIDENCE.NORM CONFIDENCE.T COT COTH COVARIANCE.P COVARIANCE.S CSC CSCH DAYS DECIMAL ENCODEURL ERF.PRECISE
  ERFC.PRECISE EXPON.DIST F.DIST F.DIST.RT F.INV F.INV.RT F.TEST FILTERXML FLOOR.MATH FLOOR.PRECISE FORECAST.ETS
  FORECAST.ETS.CONFINT FORECAST.ETS.SEASONALITY FORECAST.ETS.STAT FORECAST.LINEAR FORMULATEXT GAMMA GAMMA.DIST GAMMA.INV
  GAMMALN.PRECISE GAUSS HYPGEOM.DIST IFNA IFS IMAGE IMCOSH IMCOT IMCSC IMCSCH IMSEC IMSECH IMSINH IMTAN ISFORMULA
  ISOWEEKNUM LOGNORM.DIST LOGNORM.INV MAXIFS MINIFS MODE.MULT MODE.SNGL MUNIT NEGBINOM.DIST NORM.DIST NORM.INV NORM.S.DIST
  NORM.S.INV NUMBERVALUE PDURATION PERCENTILE.EXC PERCENTILE.INC PERCENTOF PERCENTRANK.EXC PERCENTRANK.INC PERMUTATIONA PHI
  POISSON.DIST QUARTILE.EXC QUARTILE.INC RANK.AVG RANK.EQ REGEXEXTRACT REGEXREPLACE REGEXTEST RRI SEC SECH SHEET SHEETS
  SKEW.P STDEV.P STDEV.S SWITCH T.DIST T.DIST.2T T.DIST.RT T.INV T.INV.2T T.TEST TEXTAFTER TEXTBEFORE TEXTJOIN UNICHAR
  UNICODE VALUETOTEXT VAR.P VAR.S WEBSERVICE WEIBULL.DIST XLOOKUP XMATCH XOR Z.TEST`.split(/\s+/),
);
/** Their results fill several cells, which takes more than a formula in the file. */
const SPILLING = new Set(
  `BYCOL BYROW CHOOSECOLS CHOOSEROWS DROP EXPAND FILTER GROUPBY HSTACK LAMBDA LET MAKEARRAY MAP PIVOTBY RANDARRAY REDUCE SCAN
  SEQUENCE SORT SORTBY TAKE TEXTSPLIT TOCOL TOROW UNIQUE VSTACK WRAPCOLS WRAPROWS`.split(/\s+/),
);
const LONGEST_TEXT = 255;
const LONGEST_SHOWN = 80;

export interface Surroundings {
  /** The cell that gets the formula, as people know it. */
  place: string;
  tables: readonly OwnTable[];
  /** The table in which the cell stands. */
  own?: OwnTable;
}

/** `written` is without its "=". */
export function storedFormula(written: string, { place, tables, own }: Surroundings): string {
  const refuse = (reason: string) =>
    new Problem(`${place} 的公式 =${cutText(written, LONGEST_SHOWN)} 有误，Excel 读不了：${reason}。`);
  const stored = changeParts(quoteSheets(written), ({ all, owner, table = own?.name, columns, call = "" }) => {
    if (columns && !owner) return table + checkColumns(storedColumns(columns), table, tables, refuse);
    if (SPILLING.has(call.toUpperCase()))
      throw new Problem(`不能写入 ${call.toUpperCase()}：旧版 Excel 没有它。用 summary 或 tidy，或先算好再写值。`);
    if (all === "@") return "";
    return YOUNG.has(call.toUpperCase()) ? `_xlfn.${call.toUpperCase()}` : all;
  });
  const fault = faultOf(stored);
  if (fault) throw refuse(fault);
  return stored;
}

function checkColumns(
  columns: string,
  name: string | undefined,
  tables: readonly OwnTable[],
  refuse: (reason: string) => Problem,
): string {
  const known = tables.map((table) => table.name).join("、") || "无";
  if (name === undefined) throw refuse(`这一格不在 Ctrl+T 表格里，列名前要写表格名。现有：${known}`);
  const table = tables.find((candidate) => candidate.name.toLowerCase() === name.toLowerCase());
  if (!table) throw refuse(`没有 Ctrl+T 表格“${name}”。现有：${known}`);
  const keys = new Set(table.columns.map(columnKey));
  const missing = columnsIn(columns).find((column) => !keys.has(columnKey(column)));
  if (missing === undefined) return columns;
  throw refuse(`表格“${name}”没有“${missing}”列。现有：${table.columns.join("、")}`);
}

/** Says why Excel can't read a formula. */
function faultOf(formula: string): string | undefined {
  let longest = 0;
  const signs = changeParts(formula, ({ all, owner, columns }) => {
    if (all.startsWith('"')) longest = Math.max(longest, all.length - 2);
    const isName = !(all.startsWith('"') || owner || columns);
    return isName ? all.replace(/^#.*|[\p{L}\p{N}_$:]/gu, "") : "";
  });
  const [odd] = /[^\s+\-*/^&=<>%(),:;{}.]/u.exec(signs) ?? [];
  if (longest > LONGEST_TEXT) return `引号里的文字最多 ${LONGEST_TEXT} 个，长的要分开用 & 连接`;
  if (odd && /["'[\]]/.test(odd)) return `${odd} 没有配对`;
  if (signs.includes("!")) return "工作表名里有符号时，要用单引号括起来";
  if (odd) return /[“”‘’]/.test(odd) || odd.normalize("NFKC") !== odd ? `${odd} 要写成半角` : `不能用 ${odd}`;
  if (signs.replace(/{[^}]*}/g, "").includes(";")) return "参数之间用逗号，不用分号";
  if (signs.split("(").length !== signs.split(")").length) return "括号没有配对";
  try {
    parse(tokenize(formula));
    return undefined;
  } catch {
    return "运算符或参数多了或少了";
  }
}
