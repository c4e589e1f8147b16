// Changes a message's text before it is parsed as Markdown: removes hidden marks, and writes formulas, web addresses
// and links to files in the form that the parser supports. Code doesn't change.
import { closeBareLinks } from "./bare-links.ts";
import { isolateDisplayFormulas } from "./display-formulas.ts";
import { bracketFileLinks } from "./file-links.ts";
import { keepPlainSigns, NOTHING } from "./plain-signs.ts";
import { changeProse } from "./prose.ts";
import { keepPlainDefinitions, keepUnusedNotes } from "./references.ts";

const HIDDEN_AUTOMATION = /<!--[A-Z]+_AUTOMATION:[\s\S]*?-->/g;

export const removeHiddenMarks = (text: string): string => text.replace(HIDDEN_AUTOMATION, "");

export function prepareMarkdown(text: string): string {
  const shown = keepPlainSigns(removeHiddenMarks(text).trim());
  if (!/\\[([]|\$\$|https?:|www\.|\]\([^)\n]*\s|\]:/i.test(shown)) return shown;
  return changeProse(shown, (prose) =>
    closeBareLinks(
      bracketFileLinks(
        isolateDisplayFormulas(normalizeLatexDelimiters(keepUnusedNotes(keepPlainDefinitions(prose, true)))),
      ),
    ),
  );
}

/** Replaces `\(` and `\)`, or `\[` and `\]`, around formulas by dollar signs. */
function normalizeLatexDelimiters(text: string): string {
  return (
    text
      // Some models write a mark twice, or both "$$" and "\[".
      .replace(/^([ \t>]*)\${4}[ \t]*$/gm, "$1$$$$")
      .replace(/\$\$\s*(\\\[[^$]*\\\])\s*\$\$|\$\$[^$]*\$\$/g, (all, formula?: string) => formula ?? all)
      // In "\\[6pt]" or "\\(a)", two backslashes end a formula's line.
      .replace(/(?<!\\)\\\[([\s\S]+?)\\\](?=(\\\[)?)/g, (_all, formula: string, next?: string) =>
        // The marks of two formulas side by side would be one.
        next ? `$$${formula}$$ ` : `$$${formula}$$`,
      )
      .replace(/(?<!\\)\\\(([\s\S]+?)\\\)/g, (all, formula: string) =>
        formula.trim() ? markFormula(formula.trim()) : all,
      )
  );
}

/** These delimiters always enclose formulas, so the marks prevent further checks of the text in and around them. */
const markFormula = (formula: string) => `${NOTHING}$${NOTHING}${formula}$${NOTHING}`;
