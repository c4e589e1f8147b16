// Draws a chart as SVG, for pages and for pictures of slides. Its words take the colour of the text around it.
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { type ChartData, figureText, shareDecimals, showsFigures } from "./chart-data.ts";
import { textWidth } from "./text-width.ts";

const FONT = 16;
const LEGEND_HEIGHT = 36;
/** The largest share of the width for the labels of horizontal bars. */
const WIDEST_LABELS = 0.3;

interface Frame {
  width: number;
  height: number;
  /** As CSS writes them. */
  colors: readonly string[];
}

export function drawChart(chart: ChartData, { width, height, colors }: Frame): string {
  const [first] = chart.series;
  if (!first) return "";
  const names = chart.kind === "pie" ? first.labels : chart.series.map(({ name }) => name);
  const hasLegend = names.length > 1;
  const frame = { width, height: height - (hasLegend ? LEGEND_HEIGHT : 0), colors };
  const parts = chart.kind === "pie" ? pie(chart, frame) : withAxes(chart, frame);
  if (hasLegend) parts.push(...legend(names, frame));
  return `<svg viewBox="0 0 ${width} ${height}" font-size="${FONT}" fill="currentColor" role="img">${parts.join("")}</svg>`;
}

function withAxes(chart: ChartData, { width, height, colors }: Frame): string[] {
  const { kind, series } = chart;
  const { labels } = series[0]!;
  const isLying = kind === "bar";
  const ticks = ticksOf(series.flatMap(({ values }) => values));
  const [low, high] = [ticks[0]!, ticks.at(-1)!];
  const names = isLying
    ? labels.map((label) => breakLabel(label, width * WIDEST_LABELS))
    : labels.map((label) => [label]);
  const figure = figureText(chart);
  const left = 16 + Math.max(...(isLying ? names.flat() : ticks.map(tickText)).map(widthOf));
  const [right, top, bottom] = [width - (isLying ? 48 : 8), 24, height - 32];
  const band = (isLying ? bottom - top : right - left) / labels.length;
  /** `along` counts categories from the first one's edge. */
  const point = (along: number, value: number): [number, number] => {
    const share = (value - low) / (high - low);
    return isLying
      ? [left + share * (right - left), top + along * band]
      : [left + along * band, bottom - share * (bottom - top)];
  };
  const beside = ([x, y]: [number, number], words: string) => text(x - 8, y + 5, words, "end");
  const below = ([x, y]: [number, number], words: string) => text(x, y + 24, words);

  const room = (right - left) / (ticks.length - 1);
  const everyTick = isLying ? Math.ceil((Math.max(...ticks.map((tick) => widthOf(tickText(tick)))) + 8) / room) : 1;
  const parts = ticks.flatMap((tick, index) => [
    `<polyline points="${point(0, tick)} ${point(labels.length, tick)}" stroke="currentColor" opacity=".15"/>`,
    ...(index % everyTick > 0
      ? []
      : [isLying ? below(point(labels.length, tick), tickText(tick)) : beside(point(0, tick), tickText(tick))]),
  ]);
  const every = Math.ceil((isLying ? FONT * 1.3 : Math.max(...labels.map(widthOf)) + 6) / band);
  for (const [index, lines] of names.entries()) {
    if (index % every > 0) continue;
    const [x, y] = point(index + 0.5, low);
    for (const [line, words] of lines.entries()) {
      const shift = (line - (lines.length - 1) / 2) * FONT * 1.15;
      parts.push((isLying ? beside : below)([x, y + shift], words));
    }
  }
  const thickness = 1 / (series.length + 0.6);
  for (const [number, { values }] of series.entries()) {
    const color = colors[number % colors.length];
    const start = (index: number) => index + (0.3 + number) * thickness;
    const tips = values.map((value, index) =>
      point(kind === "line" ? index + 0.5 : start(index) + thickness / 2, value),
    );
    if (kind === "line") {
      parts.push(`<polyline points="${tips.join(" ")}" fill="none" stroke-width="3" style="stroke:${color}"/>`);
    }
    for (const [index, value] of values.entries()) {
      const [x, y] = tips[index]!;
      const [from, to] = [start(index), start(index) + thickness];
      const corners = [point(from, 0), point(from, value), point(to, value), point(to, 0)];
      const shape = kind === "line" ? `circle cx="${x}" cy="${y}" r="5"` : `polygon points="${corners.join(" ")}"`;
      parts.push(`<${shape} style="fill:${color}"/>`);
      if (!showsFigures(chart)) continue;
      if (isLying) parts.push(text(Math.max(x, point(0, 0)[0]) + 6, y + 5, figure(value), "start"));
      else parts.push(text(x, (kind === "line" ? y : Math.min(y, point(0, 0)[1])) - 9, figure(value)));
    }
  }
  return parts;
}

/** Into two lines, if it takes more than its room. */
function breakLabel(label: string, room: number): string[] {
  if (widthOf(label) <= room) return [label];
  const letters = [...label];
  const half = letters.findIndex((_, index) => widthOf(letters.slice(0, index).join("")) >= widthOf(label) / 2);
  return [letters.slice(0, half).join(""), letters.slice(half).join("")];
}

function pie(chart: ChartData, { width, height, colors }: Frame): string[] {
  const { values } = chart.series[0]!;
  const decimals = shareDecimals(chart);
  const sum = values.reduce((total, value) => total + Math.abs(value), 0) || 1;
  const radius = Math.min(width, height) / 2 - 34;
  const point = (share: number, distance: number): [number, number] => [
    width / 2 + distance * Math.sin(share * 2 * Math.PI),
    height / 2 - distance * Math.cos(share * 2 * Math.PI),
  ];
  let end = 0;
  return values.flatMap((value, index) => {
    const share = Math.abs(value) / sum;
    const start = end;
    end += share;
    // Drawn in two halves, because a single arc can't be a full circle.
    const arcs = [start + share / 2, end].map((to) => `A${radius},${radius} 0 0 1 ${point(to, radius)}`).join("");
    const [x, y] = point(start + share / 2, radius + 22);
    // Longer figures need more room beside the pie, but not above it.
    const aside = ((x - width / 2) / radius) * decimals * 7;
    return [
      `<path d="M${point(0, 0)}L${point(start, radius)}${arcs}Z" style="fill:${colors[index % colors.length]}"/>`,
      text(x + aside, y + 5, `${(share * 100).toFixed(decimals)}%`),
    ];
  });
}

function legend(names: readonly string[], { width, height, colors }: Frame): string[] {
  const room = (name: string) => widthOf(name) + 38;
  let x = (width - names.reduce((sum, name) => sum + room(name), -20)) / 2;
  return names.map((name, index) => {
    const mark = `<rect x="${x}" y="${height + 13}" width="12" height="12" style="fill:${colors[index % colors.length]}"/>`;
    const words = text(x + 18, height + 25, name, "start");
    x += room(name);
    return mark + words;
  });
}

/** Returns round numbers for the scale, from the smallest value to the largest, including 0. */
function ticksOf(values: readonly number[]): number[] {
  const [low, high] = [Math.min(0, ...values), Math.max(0, ...values)];
  const rough = (high - low || 1) / 6;
  const power = 10 ** Math.floor(Math.log10(rough));
  const step = power * ([1, 2, 5].find((factor) => factor * power >= rough) ?? 10);
  const first = Math.floor(low / step);
  const last = Math.max(Math.ceil(high / step), first + 1);
  return Array.from({ length: last - first + 1 }, (_, index) => (first + index) * step);
}

function tickText(value: number): string {
  return value.toLocaleString("en", { maximumFractionDigits: 3 });
}

function widthOf(words: string): number {
  return textWidth(words) * FONT * 0.55;
}

function text(x: number, y: number, words: string, anchor = "middle"): string {
  return `<text x="${x}" y="${y}" text-anchor="${anchor}">${escapeMarkup(words)}</text>`;
}
