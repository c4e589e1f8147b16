// Writes a number in the format of a workbook: decimals, thousands, percent, currency and additional text.

/** The formats that workbooks only name by number. */
const BUILT_IN_FORMATS: Partial<Record<number, string>> = {
  1: "0",
  2: "0.00",
  3: "#,##0",
  4: "#,##0.00",
  9: "0%",
  10: "0.00%",
  11: "0.00E+00",
  37: "#,##0;(#,##0)",
  38: "#,##0;(#,##0)",
  39: "#,##0.00;(#,##0.00)",
  40: "#,##0.00;(#,##0.00)",
  48: "0.0E+0",
};

export const formatCodeOf = (id: number, own: ReadonlyMap<number, string>) => own.get(id) ?? BUILT_IN_FORMATS[id] ?? "";

/** Quoted texts, escaped letters, and colours, conditions and currencies in brackets. */
const LITERAL = String.raw`"[^"]*"|\\.|_.|\*.|\[[^\]]*\]`;
const SECTIONS = new RegExp(`(?:${LITERAL}|[^;])+`, "g");
const DIGITS = new RegExp(String.raw`^((?:${LITERAL}|[^#0?.])*)([#0?,]*(?:\.[#0?]*)?,*)(E[+-]0+)?(.*)$`, "is");

/** Undefined if the format doesn't change the number, or isn't supported. */
export function formatNumber(value: number, code: string): string | undefined {
  const sections = code.match(SECTIONS) ?? [];
  const hasOwnSection = value < 0 && sections.length > 1;
  const section = (value === 0 ? sections[2] : undefined) ?? (hasOwnSection ? sections[1] : sections[0]) ?? "";
  const [, before = "", digits = "", exponent, after = ""] = DIGITS.exec(section) ?? [];
  // The format contains only text, such as a dash for zero.
  if (section && !withoutLiterals(section).trim()) return wordsOf(section);
  if (!digits || /General|[?#0]\s*\/|@/i.test(section)) return undefined;
  const [whole = "", decimals = ""] = digits.replace(/,+$/, "").split(".");
  const percents = withoutLiterals(before + after).split("%").length - 1;
  const scaled = (Math.abs(value) * 100 ** percents) / 1000 ** /,*$/.exec(digits)![0].length;
  const text = exponent
    ? scaled
        .toExponential(decimals.length)
        .replace(/e([+-])(\d)$/, "E$10$2")
        .toUpperCase()
    : writeDigits(scaled, whole, decimals);
  const sign = value < 0 && !hasOwnSection && /[1-9]/.test(text) ? "-" : "";
  return sign + wordsOf(before) + text + wordsOf(after);
}

const withoutLiterals = (text: string) => text.replace(new RegExp(LITERAL, "g"), "");

function writeDigits(value: number, whole: string, decimals: string): string {
  const [integer = "", fraction = ""] = round(value, decimals.length).toFixed(decimals.length).split(".");
  const needed = decimals.replace(/[#?]+$/, "").length;
  const kept = fraction.slice(0, needed) + fraction.slice(needed).replace(/0+$/, "");
  const padded = (integer === "0" ? "" : integer).padStart(whole.replace(/[^0]/g, "").length, "0");
  const grouped = whole.includes(",") ? padded.replace(/\B(?=(?:\d{3})+$)/g, ",") : padded;
  return grouped + (kept && `.${kept}`);
}

/** Rounds half up. Floating-point numbers such as 1.005 are a little less than they seem to be. */
function round(value: number, places: number): number {
  return Number(`${Math.round(Number(`${value}e${places}`))}e-${places}`) || value;
}

function wordsOf(text: string): string {
  return text.replace(new RegExp(LITERAL, "g"), (piece) => {
    if (piece.startsWith("[")) return /^\[\$([^-\]]*)/.exec(piece)?.[1] ?? "";
    if (piece.startsWith('"')) return piece.slice(1, -1);
    return piece.startsWith("\\") ? piece.slice(1) : "";
  });
}
