// Marks for notes, formulas, pictures and comments, which are part of a line but aren't text. The reader shows them as
// "[脚注1]" and the like. In a new text for the paragraph, the marks say where these things belong.
import { attribute, childElements, descendants, type Element, isElement, type Node } from "../xml.ts";
import { listPictures, type WordDocument } from "./document.ts";
import { formulaText } from "./formula.ts";

/** Tracked deletions, and copies for older programs. */
const HIDDEN = ["w:del", "w:moveFrom", "mc:Fallback"] as const;

/** Returns the mark of each such element. Notes are numbered in the order of the text, as people see them. */
export function listMarks(document: WordDocument): Map<Element, string> {
  const { file } = document;
  const found = new Map<Element, string>();
  const counts = new Map<string, number>();
  const visit = (parent: Node) => {
    for (const node of childElements(parent)) {
      if (HIDDEN.some((name) => isElement(node, name))) continue;
      const [label, more = ""] = kindOf(node) ?? [];
      if (!label) {
        visit(node);
        continue;
      }
      const number = (counts.get(label) ?? 0) + 1;
      counts.set(label, number);
      found.set(node, `[${label}${number}${more && `：${more}`}]`);
    }
  };
  visit(file.xml(file.main));
  for (const [index, picture] of listPictures(document).entries()) found.set(picture, `[图片${index + 1}]`);
  for (const node of descendants(file.xml(file.main), "w:commentReference"))
    found.set(node, `[批注${attribute(node, "w:id")}]`);
  return found;
}

/** Returns the word in the mark and, for formulas, the content. */
function kindOf(node: Element): [label: string, text?: string] | undefined {
  if (isElement(node, "w:footnoteReference")) return ["脚注"];
  if (isElement(node, "w:endnoteReference")) return ["尾注"];
  if (isElement(node, "m:oMath")) return ["公式", formulaText(node)];
  // Word 2003 stored formulas as objects of another program.
  const isFormula = isElement(node, "w:object") && descendants(node, "o:OLEObject").some(isEquation);
  return isFormula ? ["公式"] : undefined;
}

const isEquation = (part: Element) => /^equation/i.test(attribute(part, "ProgID") ?? "");
