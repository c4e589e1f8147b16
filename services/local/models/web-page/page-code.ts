// Reads code with its lines and indents, however a page has drawn them.
import { childElements, isElement, type PageElement, type PagePart, textOf } from "./page-tree.ts";

const LANGUAGE = /^(?:language|lang|highlight|brush)[-:]\s?(?:source-)?([\w+#-]+)$/;
const LINES = new Set(["li", "tr"]);

export function codeText(code: PageElement): string {
  let text = "";
  const startLine = () => {
    if (text && !text.endsWith("\n")) text += "\n";
  };
  const hasLines = textOf(code).includes("\n");

  function add(part: PagePart, isLine: boolean): void {
    if (!isElement(part)) {
      text += part
        .replaceAll("\u00a0", " ")
        .replace(/[\u200b\ufeff]/g, "")
        .replace(/\r\n?/g, "\n");
      return;
    }
    if (part.name === "br") text += "\n";
    if (part.name === "br" || part.name === "button") return;
    const isOwnLine = isLine || LINES.has(part.name);
    if (isOwnLine || part.place === "block") startLine();
    const before = text.length;
    const areLines = !hasLines && holdsLines(part);
    for (const inner of part.parts) add(inner, areLines);
    if (text.length > before) {
      if (isOwnLine || part.place === "block") startLine();
    } else if (isOwnLine) text += "\n";
  }

  const areLines = !hasLines && holdsLines(code);
  for (const part of code.parts) add(part, areLines);
  return text.replace(/^(?:[^\S\n]*\n)+|\s+$/g, "");
}

/** Some pages only draw each line's element below the one before. */
function holdsLines(holder: PageElement): boolean {
  const lines = childElements(holder);
  const isLine = ({ name, classes }: PageElement) =>
    name === "code" || classes.some((each) => /(?:^|[-_])line/i.test(each));
  return lines.length > 1 && lines.every(isLine);
}

export function codeBlock(element: PageElement): string {
  const text = codeText(element);
  if (!text) return "";
  const holders = [element, ...childElements(element, "code"), element.parent, element.parent?.parent];
  const names = holders.flatMap((holder) => holder?.classes ?? []);
  const language = names.map((name) => LANGUAGE.exec(name)?.[1]).find(Boolean) ?? "";
  const fence = "`".repeat(Math.max(3, ...Array.from(text.matchAll(/^ *(`{3,})/gm), ([, marks]) => marks!.length + 1)));
  return `${fence}${language}\n${text}\n${fence}`;
}
