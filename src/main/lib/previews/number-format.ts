// Writes a number in the format of a workbook: decimals, thousands, percent, currency and additional text.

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

/**
 * For dates whose format has no day, such as "2026年7月": with the first of the month, they would look like other dates.
 * Undefined for all other formats.
 */
export function formatMonth(date: Date, code: string): string | undefined {
  const [section = ""] = code.match(SECTIONS) ?? [];
  const letters = withoutLiterals(section);
  if (!/[ym]/i.test(letters) || /[dhs]/i.test(letters)) return undefined;
  return section.replace(new RegExp(`${LITERAL}|y+|m+`, "gi"), (piece) => {
    if (/^y/i.test(piece)) return String(date.getUTCFullYear()).slice(piece.length > 2 ? 0 : 2);
    if (!/^m/i.test(piece)) return wordsOf(piece);
    if (piece.length < 3) return String(date.getUTCMonth() + 1).padStart(piece.length, "0");
    return date.toLocaleString("en", { month: piece.length === 3 ? "short" : "long", timeZone: "UTC" });
  });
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
