// What happens to a message's text before it is read as Markdown: hidden marks go, and formulas, web addresses and
// links to files get the form that the parser knows. Nothing in code changes.
import { closeBareLinks } from "./bare-links.ts";
import { isolateDisplayFormulas } from "./display-formulas.ts";
import { bracketFileLinks } from "./file-links.ts";

const HIDDEN_AUTOMATION = /<!--[A-Z]+_AUTOMATION:[\s\S]*?-->/g;

export function prepareMarkdown(text: string): string {
  const shown = text.replace(HIDDEN_AUTOMATION, "").trim();
  if (!/\\[([]|\$\$|https?:|www\.|\]\([^)\n]*\s/i.test(shown)) return shown;
  return mapProse(shown, (prose) =>
    closeBareLinks(bracketFileLinks(isolateDisplayFormulas(normalizeLatexDelimiters(prose)))),
  );
}

/** Formulas between `\(` and `\)` or `\[` and `\]` get dollar signs instead. */
export function normalizeLatexDelimiters(text: string): string {
  if (!text.includes("\\(") && !text.includes("\\[")) return text;
  const code: string[] = [];
  const protect = (piece: string) => `\0${code.push(piece) - 1}\0`;
  // Put back through functions: in a plain replacement text, a "$&" or "$$" of the code would mean something.
  return (
    text
      .replace(/```[\s\S]*?```/g, protect)
      .replace(/`[^`\n]*`/g, protect)
      .replace(/\\\[([\s\S]+?)\\\]/g, (_all, formula: string) => `$$${formula}$$`)
      // Between dollar signs, blanks at the ends are those of prices.
      .replace(/\\\(([\s\S]+?)\\\)/g, (all, formula: string) => (formula.trim() ? `$${formula.trim()}$` : all))
      .replace(/\0(\d+)\0/g, (_all, index: string) => code[Number(index)]!)
  );
}

/** Fenced code is left out, also when its end hasn't arrived yet. */
function mapProse(text: string, change: (prose: string) => string): string {
  const pieces: string[] = [];
  let prose: string[] = [];
  let code: string[] = [];
  let fence = "";
  const endProse = () => {
    if (prose.length > 0) pieces.push(change(prose.join("\n")));
    prose = [];
  };
  const endCode = () => {
    if (code.length > 0) pieces.push(code.join("\n"));
    code = [];
  };
  for (const line of text.split("\n")) {
    const [, marks = "", rest = ""] = /^[\s>]*(?:(?:[-*+]|\d+[.)])\s+)*(`{3,}|~{3,})(.*)$/.exec(line) ?? [];
    if (fence) {
      code.push(line);
      if (marks.startsWith(fence) && !rest.trim()) {
        fence = "";
        endCode();
      }
    } else if (marks && !(marks.startsWith("`") && rest.includes("`"))) {
      endProse();
      fence = marks;
      code.push(line);
    } else {
      prose.push(line);
    }
  }
  endProse();
  endCode();
  return pieces.join("\n");
}
