// What stands in a line of text without being text: notes, formulas, pictures and comments. The reader shows a mark for
// each, such as "[脚注1]", and who writes a paragraph anew puts the marks where they belong.
import { attribute, childElements, descendants, type Element, isElement, type Node } from "../xml.ts";
import { listPictures, type WordDocument } from "./document.ts";
import { formulaText } from "./formula.ts";

/** Deleted while changes were tracked, and copies for old programs. */
const HIDDEN = ["w:del", "w:moveFrom", "mc:Fallback"] as const;

/** By the element that stands there. Notes have the numbers that people see, which count them in the order of the text. */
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

/** With what it says, where that is known. */
function kindOf(node: Element): [label: string, text?: string] | undefined {
  if (isElement(node, "w:footnoteReference")) return ["脚注"];
  if (isElement(node, "w:endnoteReference")) return ["尾注"];
  if (isElement(node, "m:oMath")) return ["公式", formulaText(node)];
  // Formulas of older programs are drawings of a program of their own.
  const isFormula = isElement(node, "w:object") && descendants(node, "o:OLEObject").some(isEquation);
  return isFormula ? ["公式"] : undefined;
}

const isEquation = (part: Element) => /^equation/i.test(attribute(part, "ProgID") ?? "");
