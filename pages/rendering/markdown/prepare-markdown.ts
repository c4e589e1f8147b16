// What happens to a message's text before it is read as Markdown: hidden marks go, and formulas, web addresses and
// links to files get the form that the parser knows. Nothing in code changes.
import { closeBareLinks } from "./bare-links.ts";
import { isolateDisplayFormulas } from "./display-formulas.ts";
import { bracketFileLinks } from "./file-links.ts";
import { keepPlainSigns, NOTHING } from "./plain-signs.ts";
import { changeProse } from "./prose.ts";
import { keepPlainDefinitions } from "./references.ts";

const HIDDEN_AUTOMATION = /<!--[A-Z]+_AUTOMATION:[\s\S]*?-->/g;

export const removeHiddenMarks = (text: string): string => text.replace(HIDDEN_AUTOMATION, "");

export function prepareMarkdown(text: string): string {
  const shown = keepPlainSigns(removeHiddenMarks(text).trim());
  if (!/\\[([]|\$\$|https?:|www\.|\]\([^)\n]*\s|\]:/i.test(shown)) return shown;
  return changeProse(shown, (prose) =>
    closeBareLinks(
      bracketFileLinks(isolateDisplayFormulas(normalizeLatexDelimiters(keepPlainDefinitions(prose, true)))),
    ),
  );
}

/** Formulas between `\(` and `\)` or `\[` and `\]` get dollar signs instead. */
function normalizeLatexDelimiters(text: string): string {
  return text
    .replace(/\\\[([\s\S]+?)\\\]/g, (_all, formula: string) => `$$${formula}$$`)
    .replace(/\\\(([\s\S]+?)\\\)/g, (all, formula: string) => (formula.trim() ? markFormula(formula.trim()) : all));
}

/** These delimiters leave no doubt, whatever stands between and around them. */
const markFormula = (formula: string) => `${NOTHING}$${NOTHING}${formula}$${NOTHING}`;
