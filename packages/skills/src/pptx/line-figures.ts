// Where the figures beside the points of several lines stand, so that they don't cover each other.
import {
  attribute,
  child,
  childElements,
  create,
  descendants,
  type Element,
  insert,
  remove,
  setAttribute,
} from "@velmora/documents/xml.ts";

/** What a figure and a point take of a chart's height, above and below the point's middle. */
const FIGURE = [0.02, 0.09] as const;
const POINT = 0.015;

type Place = "t" | "b";
type Span = readonly [from: number, to: number];

/** Whether all figures stand where they were put, and nobody has arranged them since. Those of one line stand above it. */
export function hasPlacedFigures(plot: Element): boolean {
  const again = plot.cloneNode(true) as Element;
  placeFigures(again);
  return again.isEqualNode(plot);
}

/** All figures stand above their points, except those of the lowest line. In between, some may find no room and go. */
export function placeFigures(plot: Element): void {
  const series = childElements(plot, "c:ser");
  const lines = series.flatMap((line) => {
    const labels = child(line, "c:dLbls");
    return labels && standsAbove(labels) ? [{ labels, values: valuesOf(line) }] : [];
  });
  if (lines.length < series.length) return;
  const all = lines.flatMap(({ values }) => [...values.values()]);
  const [lowest, highest] = [Math.min(...all), Math.max(...all)];
  // Office programs let a scale begin at 0, unless all values are far from it.
  const isFar = highest - lowest < highest / 6;
  const floor = isFar ? lowest - (highest - lowest) / 2 : Math.min(lowest, 0);
  const height = (highest - floor) * 1.1 || 1;
  for (const { labels } of lines) for (const old of childElements(labels, "c:dLbl")) remove(old);
  for (const index of new Set(lines.flatMap(({ values }) => [...values.keys()]))) {
    const points = lines
      .flatMap(({ labels, values }) => {
        const value = values.get(index);
        return value === undefined ? [] : [{ labels, at: (value - floor) / height }];
      })
      .sort((one, other) => other.at - one.at);
    const places = findPlaces(points.map(({ at }) => at));
    for (const [order, { labels }] of points.entries()) {
      const place = places[order];
      if (place !== "t") insert(labels, createFigure(labels, index, place), commonParts(labels)[0]!);
    }
  }
}

/** The points go from the highest to the lowest. */
function findPlaces(points: readonly number[]): (Place | undefined)[] {
  const taken: Span[] = points.map((at) => [at - POINT, at + POINT]);
  const places = points.map((): Place | undefined => undefined);
  const last = points.length - 1;
  for (const order of new Set([0, last, ...points.keys()])) {
    const at = points[order]!;
    const spans: Record<Place, Span> = { t: [at + FIGURE[0], at + FIGURE[1]], b: [at - FIGURE[1], at - FIGURE[0]] };
    const wishes: Place[] = order === last && order > 0 ? ["b", "t"] : ["t", "b"];
    // Below the scale stand the names of the categories.
    const place = wishes.find(
      (wish) => spans[wish][0] > -POINT && taken.every(([from, to]) => to <= spans[wish][0] || from >= spans[wish][1]),
    );
    places[order] = place;
    if (place) taken.push(spans[place]);
  }
  return places;
}

function standsAbove(labels: Element): boolean {
  const value = (name: "c:dLblPos" | "c:showVal") => attribute(child(labels, name), "val");
  return value("c:dLblPos") === "t" && value("c:showVal") === "1";
}

function valuesOf(line: Element): Map<number, number> {
  const points = descendants(child(line, "c:val") ?? line, "c:pt");
  return new Map(points.map((point) => [Number(attribute(point, "idx")), Number(point.textContent)]));
}

/** Without a place, the figure isn't shown. */
function createFigure(labels: Element, index: number, place: Place | undefined): Element {
  const common = commonParts(labels).map((part) => part.cloneNode(true) as Element);
  const parts = place ? common : [create(labels, "c:delete", { val: 1 })];
  const figure = create(labels, "c:dLbl", {}, create(labels, "c:idx", { val: index }), ...parts);
  if (place) setAttribute(child(figure, "c:dLblPos")!, "val", place);
  return figure;
}

const commonParts = (labels: Element) =>
  childElements(labels).filter((part) => !/^(dLbl|showLeaderLines|extLst)$/.test(part.localName!));
