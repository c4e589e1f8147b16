// Changes a message's text before it is parsed as Markdown: removes hidden marks, and writes formulas, web addresses
// and links to files in the form that the parser supports. Code doesn't change.
import { findFormulas, isFormula } from "@velmora/shared/utils/formula-text.ts";
import { closeBareLinks } from "./bare-links.ts";
import { isolateDisplayFormulas } from "./display-formulas.ts";
import { bracketFileLinks } from "./file-links.ts";
import { hideSigns, keepPlainSigns, NOTHING, showSigns } from "./plain-signs.ts";
import { changeProse } from "./prose.ts";
import { keepPlainDefinitions, keepUnusedNotes } from "./references.ts";

const HIDDEN_AUTOMATION = /<!--[A-Z]+_AUTOMATION:[\s\S]*?-->/g;

export const removeHiddenMarks = (text: string): string => text.replace(HIDDEN_AUTOMATION, "");

export function prepareMarkdown(text: string): string {
  const shown = keepPlainSigns(removeHiddenMarks(text).trim());
  if (!/\\[([]|\$\$|\$[^$\n]*[\\^_|]|https?:|www\.|\]\([^)\n]*\s|\]:/i.test(shown)) return shown;
  return changeProse(shown, (prose) =>
    closeBareLinks(
      bracketFileLinks(
        isolateDisplayFormulas(normalizeLatexDelimiters(markSigns(keepUnusedNotes(keepPlainDefinitions(prose, true))))),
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

/**
 * Where some formulas are in LaTeX, "$ P $" and "$CO_2$" are formulas, too. The parser sees each of them alone. It would also part
 * the cells of a table at the bars of "$|x|$".
 */
function markSigns(text: string): string {
  const shown = showSigns(text);
  let [marked, done] = ["", 0];
  for (const { source, latex, start } of findFormulas(shown)) {
    const end = start + source.length;
    const isSeen = isFormula(latex, { before: shown.charAt(start - 1), after: shown.slice(end, end + 3) });
    if (!/^\$[^$]/.test(source) || (isSeen && !latex.includes("|"))) continue;
    marked += text.slice(done, start) + markFormula(hideSigns(latex.trim(), /\|/g));
    done = end;
  }
  return marked + text.slice(done);
}
