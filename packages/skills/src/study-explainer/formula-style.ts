// The style sheet that typeset formulas need, with its fonts inside, so that a page names no other file.
import { readFileSync } from "node:fs";

/** Put in when the script is built. Absent when it runs from its source. */
declare const PACKED_FORMULA_STYLE: string | undefined;

export function formulaStyle(): string {
  return typeof PACKED_FORMULA_STYLE === "string" ? PACKED_FORMULA_STYLE : packFormulaStyle();
}

/** Each font in the one format that every browser reads. */
export function packFormulaStyle(): string {
  const sheet = new URL(import.meta.resolve("katex/dist/katex.min.css"));
  return readFileSync(sheet, "utf8").replace(/src:url\(([^)]+\.woff2)\)[^;}]*/g, (_, font: string) => {
    return `src:url(data:font/woff2;base64,${readFileSync(new URL(font, sheet)).toString("base64")})`;
  });
}
