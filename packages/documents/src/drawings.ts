// Reads the texts of charts and diagrams in all types of Office files. A drawing only refers to the part with its
// texts.
import type { OfficeFile } from "./office-file.ts";
import { formulaText } from "./word/formula.ts";
import { shownText } from "./workbook/cell-value.ts";
import { attribute, child, childElements, descendants, type Element, isElement, type Node } from "./xml.ts";

/** A chart can't show more cells than a sheet has rows. */
const LAST_ROW = 1_048_576;

/** A row of figures in a chart. */
export interface Series {
  name: string;
  labels: string[];
  values: number[];
}

/** Returns the series of a chart, with the values that are stored in it. An empty cell counts as 0. */
export function chartSeries(chart: Element): Series[] {
  return readSeries(chart).map(({ name, labels, values }) => ({
    name,
    labels,
    values: Array.from(values, (value) => value ?? 0),
  }));
}

const readSeries = (chart: Element) =>
  descendants(chart, "c:ser").map((series) => {
    const [name = "系列"] = storedTexts(child(series, "c:tx"));
    const labels = storedTexts(child(series, "c:cat") ?? child(series, "c:xVal"));
    const figures = child(series, "c:val") ?? child(series, "c:yVal");
    const values = storedPoints(figures).map((value) => Number(Number(value).toPrecision(15)));
    return { name, labels: Array.from(values, (_, index) => labels[index] ?? String(index + 1)), values };
  });

/** Returns what a chart has taken from cells. Empty ones are missing in the array. */
function storedPoints(parent: Element | undefined): string[] {
  const found: string[] = [];
  for (const point of parent ? descendants(parent, "c:pt") : []) {
    const index = Number(attribute(point, "idx"));
    // Empty places are filled up later, and a damaged file may have any number here.
    if (!(index < LAST_ROW)) continue;
    // Categories can belong to groups, which come later.
    found[index] = [child(point, "c:v")?.textContent, found[index]].filter(Boolean).join(" ");
  }
  return found;
}

/** Dates are stored as numbers with a format. */
function storedTexts(parent: Element | undefined): string[] {
  const format = parent && descendants(parent, "c:formatCode")[0]?.textContent;
  return storedPoints(parent).map((text) => (format ? shownText(Number(text), format, false) : text));
}

/** Returns the titles of a chart and its axes, and the series with their values, or the first `most` of them. */
export function chartText(chart: Element, most?: number): string {
  const titles = descendants(chart, "c:title").map((title) => drawnText(title) || storedTexts(title).join(" "));
  return chartLine(titles, readSeries(chart), most);
}

export function chartLine(
  titles: readonly string[],
  series: readonly { name: string; labels: readonly string[]; values: readonly (string | number)[] }[],
  most = Number.POSITIVE_INFINITY,
): string {
  const rows = series.map(({ name, labels, values }) => {
    const points = values.flatMap((value, index) => (value === "" ? [] : `${labels[index]} ${value}`));
    const more = points.length > most ? ` …… 共 ${points.length} 项` : "";
    return points.length > 0 ? `${name}（${points.slice(0, most).join("，")}${more}）` : "";
  });
  return [...titles.map((title) => title.trim()), ...rows].filter(Boolean).join("；");
}

/** `place` is the "c:chart" of the part. */
export function placedChart(file: OfficeFile, part: string, place: Element): string {
  const target = file.relation(part, attribute(place, "r:id"))?.target;
  return target && file.has(target) ? chartText(file.xml(target).documentElement!) : "";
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
