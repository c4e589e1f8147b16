import { expect, test } from "vitest";
import { withPrintedSymbols, withSymbols } from "./signs.ts";

test.each([
  ["ABCDEF+Wingdings-Regular", "þ \uf0a8", "☑ ☐"],
  ["Wingdings", "˛ ® ¸", "☑ ☐ ✓"],
  ["Wingdings2", "R \uf0a3", "☑ ☐"],
  // The font that replaces both where they are missing.
  ["BAAAAA+OpenSymbol", "\uf0fe \uf052 \uf0a3 \uf0b7 \uf095", "☑ ☑ ☐ • •"],
  ["SymbolMT", "3 × a \uf061", "3 × a α"],
  ["SimSun", "R þ \uf052", "R þ \uf052"],
])("a PDF's text in the font %s has the signs that people see", (font, text, shown) => {
  expect(withPrintedSymbols(text, font)).toBe(shown);
});

test("a font whose name only begins like a symbol font's has ordinary letters", () => {
  expect([withSymbols("a", "Symbol"), withSymbols("a", "Symbola")]).toEqual(["α", "a"]);
});
