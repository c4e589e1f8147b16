// The number formats of workbooks.

const MONTH = 'yyyy"年"m"月"';
const DAY = 'm"月"d"日"';

/** The formats that workbooks only name by number. Those from 27 to 36 and from 50 to 58 are those of Chinese programs. */
const BUILT_IN: Readonly<Record<number, string>> = {
  0: "General",
  1: "0",
  2: "0.00",
  3: "#,##0",
  4: "#,##0.00",
  9: "0%",
  10: "0.00%",
  11: "0.00E+00",
  12: "# ?/?",
  13: "# ??/??",
  14: "yyyy/m/d",
  15: "d-mmm-yy",
  16: "d-mmm",
  17: "mmm-yy",
  18: "h:mm AM/PM",
  19: "h:mm:ss AM/PM",
  20: "h:mm",
  21: "h:mm:ss",
  22: "yyyy/m/d h:mm",
  27: MONTH,
  28: DAY,
  29: DAY,
  30: "m-d-yy",
  31: 'yyyy"年"m"月"d"日"',
  32: 'h"时"mm"分"',
  33: 'h"时"mm"分"ss"秒"',
  34: 'h"时"mm"分"',
  35: 'h"时"mm"分"ss"秒"',
  36: MONTH,
  37: "#,##0;(#,##0)",
  38: "#,##0;(#,##0)",
  39: "#,##0.00;(#,##0.00)",
  40: "#,##0.00;(#,##0.00)",
  41: "#,##0",
  42: "#,##0",
  43: "#,##0.00",
  44: "#,##0.00",
  45: "mm:ss",
  46: "[h]:mm:ss",
  47: "mm:ss.0",
  48: "0.0E+0",
  49: "@",
  50: MONTH,
  51: DAY,
  52: MONTH,
  53: DAY,
  54: DAY,
  55: 'h"时"mm"分"',
  56: 'h"时"mm"分"ss"秒"',
  57: MONTH,
  58: DAY,
};

/** `own` are the formats that the workbook defines itself. */
export function formatCodeOf(id: number, own: ReadonlyMap<number, string>): string {
  return own.get(id) || BUILT_IN[id] || "General";
}

/** The number of a format that every program knows. Undefined for dates, which look different in each country. */
export function builtInFormatId(code: string): number | undefined {
  const known = Object.entries(BUILT_IN).find(([, format]) => format === code);
  return known && !isDateFormat(code) ? Number(known[0]) : undefined;
}

/** Whether a number in this format is a date or a time. "aaaa" is the day of the week. */
export function isDateFormat(code: string): boolean {
  return /[ymdhs]|aaa/i.test(signsOf(code));
}

/** Whether it is a time of day, or hours and minutes that something took: no day of the calendar. */
export function isTimeFormat(code: string): boolean {
  return /[hs]|\[m+\]/i.test(signsOf(code)) && !/[yd]/i.test(signsOf(code));
}

/** Without texts, colours and languages. "[h]" counts hours beyond a day. */
function signsOf(code: string): string {
  return code.replace(/"[^"]*"|\\.|\[(?!(?:h+|m+|s+)\])[^\]]*\]|_./gi, "");
}
