// How the columns of a new table are laid out, judged by their texts. The first row holds the names.
import type { AlignType } from "mdast";
import { textWidth } from "./text-width.ts";

const NUMERIC = /^[-+−]?[¥$€£]?[\d,，]*\.?\d+\s*[%‰万亿元]*$/;
const NARROWEST = 6;
const WIDEST = 44;

/** Columns share the width by their longest texts, so that short ones don't waste what long ones need. */
export function shareWidth(texts: readonly string[][], width: number): number[] {
  const wishes = texts[0]!.map((_, column) => {
    const longest = Math.max(...texts.map((row) => textWidth(row[column] ?? "")));
    return Math.min(Math.max(longest + 2, NARROWEST), WIDEST);
  });
  const sum = wishes.reduce((total, wish) => total + wish, 0);
  return wishes.map((wish) => (wish / sum) * width);
}

/** Numbers stand right, so that they can be compared. */
export function alignColumns(
  texts: readonly string[][],
  wanted?: readonly AlignType[] | null,
): ("left" | "center" | "right")[] {
  return texts[0]!.map((_, column) => {
    const values = texts.slice(1).map((row) => row[column]?.trim() ?? "");
    const isNumeric =
      values.some(Boolean) && values.every((value) => !value || /^[-—–/]$/.test(value) || NUMERIC.test(value));
    return wanted?.[column] ?? (isNumeric ? "right" : "left");
  });
}
