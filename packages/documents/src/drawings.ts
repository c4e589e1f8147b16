// Reads the texts of charts and diagrams in all types of Office files. A drawing only refers to the part with its
// texts.
import type { OfficeFile } from "./office-file.ts";
import { formulaText } from "./word/formula.ts";
import { attribute, child, childElements, descendants, type Element, isElement, type Node } from "./xml.ts";

/** A row of figures in a chart. */
export interface Series {
  name: string;
  labels: string[];
  values: number[];
}

/** Returns the series of a chart, with the values that are stored in it. */
export function chartSeries(chart: Element): Series[] {
  const points = (parent: Element | undefined) =>
    parent ? descendants(parent, "c:pt").map((point) => descendants(point, "c:v")[0]?.textContent ?? "") : [];
  return descendants(chart, "c:ser").map((series) => {
    const [name = "系列"] = points(child(series, "c:tx"));
    const labels = points(child(series, "c:cat") ?? child(series, "c:xVal"));
    const values = points(child(series, "c:val") ?? child(series, "c:yVal")).map(Number);
    return { name, labels: values.map((_, index) => labels[index] ?? String(index + 1)), values };
  });
}

/** Its title, and its series with the values that it shows. `place` is the "c:chart" of the part. */
export function chartText(file: OfficeFile, part: string, place: Element): string {
  const target = file.relation(part, attribute(place, "r:id"))?.target;
  if (!target || !file.has(target)) return "";
  const chart = file.xml(target).documentElement!;
  const [title] = childElements(child(chart, "c:chart"), "c:title").map(drawnText);
  const series = chartSeries(chart).map(
    ({ name, labels, values }) =>
      `${name}（${values.map((value, index) => `${labels[index]} ${Number(value.toPrecision(15))}`).join("，")}）`,
  );
  return [...(title ? [title] : []), ...series].join("；");
}

/** Returns the texts of a "SmartArt" diagram. `place` is its "dgm:relIds". */
export function diagramTexts(file: OfficeFile, part: string, place: Element): string[] {
  const target = file.relation(part, attribute(place, "r:dm"))?.target;
  if (!target || !file.has(target)) return [];
  return descendants(file.xml(target), "a:p")
    .map(drawnText)
    .filter((text) => text.trim());
}

/** Returns the text of a paragraph in a drawing or on a slide. */
export function drawnText(paragraph: Node): string {
  return childElements(paragraph)
    .map((part): string => {
      const { textContent } = part;
      if (isElement(part, "a:br")) return "\n";
      if (isElement(part, "a:t")) return textContent ?? "";
      if (isElement(part, "m:oMath")) return formulaText(part);
      if (isElement(part, "a:pPr") || isElement(part, "a:rPr") || isElement(part, "mc:Fallback")) return "";
      return drawnText(part);
    })
    .join("");
}
