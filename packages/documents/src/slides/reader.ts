// What a slide says, shape by shape.
import { formulaText } from "../word/formula.ts";
import { attribute, child, childElements, descendants, type Element, isElement, type Node } from "../xml.ts";
import { chartSeries, type Deck, notesShape, paragraphsOf, type Shape, type Slide, tableRows } from "./deck.ts";

const JOINED = "（已合并）";

export const isHidden = ({ file }: Deck, { part }: Slide) => attribute(file.xml(part).documentElement, "show") === "0";

/** Each line with its level in a list. */
export function shapeLines({ element }: Shape): { level: number; text: string }[] {
  return paragraphsOf(element).map((paragraph) => ({
    level: Number(attribute(child(paragraph, "a:pPr"), "lvl") ?? 0),
    text: paragraphText(paragraph),
  }));
}

export function paragraphText(paragraph: Node): string {
  return childElements(paragraph)
    .map((part): string => {
      const { textContent } = part;
      if (isElement(part, "a:br")) return "\n";
      if (isElement(part, "a:t")) return textContent ?? "";
      if (isElement(part, "m:oMath")) return formulaText(part);
      if (isElement(part, "a:pPr") || isElement(part, "a:rPr") || isElement(part, "mc:Fallback")) return "";
      return paragraphText(part);
    })
    .join("");
}

export function tableTexts({ element }: Shape): string[][] {
  return tableRows(element).map((cells) => cells.map(cellText));
}

function cellText(cell: Element): string {
  if (attribute(cell, "hMerge") === "1" || attribute(cell, "vMerge") === "1") return JOINED;
  const lines = descendants(cell, "a:p").flatMap((paragraph) => paragraphText(paragraph).split("\n"));
  return lines.filter((line) => line.trim()).join(" / ");
}

export function notesText(deck: Deck, slide: Slide): string {
  const notes = notesShape(deck, slide);
  return notes ? paragraphsOf(notes).map(paragraphText).join("\n").trim() : "";
}

/** Its series, with the values that it shows. */
export function chartText({ file }: Deck, { part }: Slide, { element }: Shape): string {
  const id = attribute(descendants(element, "c:chart")[0], "r:id");
  const target = file.relation(part, id)?.target;
  if (!target || !file.has(target)) return "";
  return chartSeries(file.xml(target).documentElement!)
    .map(
      ({ name, labels, values }) =>
        `${name}（${values.map((value, index) => `${labels[index]} ${value}`).join("，")}）`,
    )
    .join("；");
}

/** What the shapes of a diagram say, as Office has drawn them last. */
export function diagramTexts({ file }: Deck, { part }: Slide, { element }: Shape): string[] {
  const [names] = Array.from(element.getElementsByTagNameNS("*", "relIds"));
  const target = file.relation(part, attribute(names, "r:dm"))?.target;
  if (!target || !file.has(target)) return [];
  return descendants(file.xml(target), "a:p")
    .map(paragraphText)
    .filter((text) => text.trim());
}

/** All that people see on the slide, in the order of its shapes. */
export function slideLines(deck: Deck, slide: Slide): string[] {
  return slide.shapes.flatMap((shape) => shownLines(deck, slide, shape)).filter(Boolean);
}

function shownLines(deck: Deck, slide: Slide, shape: Shape): string[] {
  switch (shape.kind) {
    case "text":
      // A slide's own number stands beside these lines already.
      return shape.label === "页码" ? [] : shapeLines(shape).map(({ text }) => text.trim());
    case "table":
      return tableTexts(shape).map((cells) => cells.join("\t"));
    case "picture":
      return ["[图片]"];
    case "chart":
      return [`[图表：${chartText(deck, slide, shape)}]`];
    default: {
      const texts = diagramTexts(deck, slide, shape);
      return texts.length > 0 ? texts : ["[嵌入对象]"];
    }
  }
}
