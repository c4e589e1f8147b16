// What stands in a line of text without being text: notes, formulas, pictures and comments. The reader shows a mark for
// each, such as "[脚注1]", and who writes a paragraph anew puts the marks where they belong.
import { attribute, closest, descendants, type Element, type Name } from "../xml.ts";
import { listPictures, type WordDocument } from "./document.ts";
import { formulaText } from "./formula.ts";

/** By the element that stands there. Notes have the numbers that people see, which count them in the order of the text. */
export function listMarks(document: WordDocument): Map<Element, string> {
  const { file } = document;
  const body = file.xml(file.main).documentElement!;
  const found = new Map<Element, string>();
  const number = (name: Name, label: string, more: (node: Element) => string = () => "") => {
    for (const [index, node] of descendants(body, name)
      .filter((node) => HIDDEN.every((name) => !closest(node, name)))
      .entries())
      found.set(node, `[${label}${index + 1}${more(node)}]`);
  };
  number("w:footnoteReference", "脚注");
  number("w:endnoteReference", "尾注");
  number("m:oMath", "公式", (node) => `：${formulaText(node)}`);
  for (const [index, picture] of listPictures(document).entries()) found.set(picture, `[图片${index + 1}]`);
  for (const node of descendants(body, "w:commentReference")) found.set(node, `[批注${attribute(node, "w:id")}]`);
  return found;
}

/** Deleted while changes were tracked, and copies for old programs. */
const HIDDEN = ["w:del", "w:moveFrom", "mc:Fallback"] as const;
