// What happens to a message's text before it is read as Markdown: hidden marks go, and formulas, web addresses and
// links to files get the form that the parser knows. Nothing in code changes.
import { closeBareLinks } from "./bare-links.ts";
import { isolateDisplayFormulas } from "./display-formulas.ts";
import { bracketFileLinks } from "./file-links.ts";
import { changeProse } from "./prose.ts";

const HIDDEN_AUTOMATION = /<!--[A-Z]+_AUTOMATION:[\s\S]*?-->/g;

export function prepareMarkdown(text: string): string {
  const shown = text.replace(HIDDEN_AUTOMATION, "").trim();
  if (!/\\[([]|\$\$|https?:|www\.|\]\([^)\n]*\s/i.test(shown)) return shown;
  return changeProse(shown, (prose) =>
    closeBareLinks(bracketFileLinks(isolateDisplayFormulas(normalizeLatexDelimiters(prose)))),
  );
}

/** Formulas between `\(` and `\)` or `\[` and `\]` get dollar signs instead. */
function normalizeLatexDelimiters(text: string): string {
  return (
    text
      .replace(/\\\[([\s\S]+?)\\\]/g, (_all, formula: string) => `$$${formula}$$`)
      // Between dollar signs, blanks at the ends are those of prices.
      .replace(/\\\(([\s\S]+?)\\\)/g, (all, formula: string) => (formula.trim() ? `$${formula.trim()}$` : all))
  );
}
