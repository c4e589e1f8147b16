// A chart as a draft writes it: the block's first line names the kind, the others are a table with commas.
import type { Code } from "mdast";
import { Problem } from "./commands.ts";

const KINDS = { 柱状图: "column", 条形图: "bar", 折线图: "line", 饼图: "pie" } as const;

export type ChartKind = (typeof KINDS)[keyof typeof KINDS];

export interface Series {
  name: string;
  labels: string[];
  values: number[];
}

export interface ChartData {
  kind: ChartKind;
  series: Series[];
}

/** The table holds names, then a row for each category. */
export function readChart({ meta, value }: Code): ChartData {
  const title = (meta ?? "柱状图").trim();
  if (!Object.hasOwn(KINDS, title)) {
    throw new Problem(`没有“${title}”。图表写成 \`\`\`chart 柱状图，可用：${Object.keys(KINDS).join("、")}。`);
  }
  const kind = KINDS[title as keyof typeof KINDS];
  const [names = [], ...rows] = value
    .split("\n")
    .filter((line) => line.trim())
    .map((line) => line.split(/[,，\t]/).map((field) => field.trim()));
  const labels = rows.map(([label = ""]) => label);
  const series = names
    .slice(1)
    .map((name, index) => ({ name, labels, values: rows.map((row) => readFigure(row[index + 1], title)) }));
  if (series.length === 0 || labels.length === 0) {
    throw new Problem(`${title}没有数据。第一行写“季度,销售额”，以后每行写“一季度,120”。`);
  }
  const long = rows.find((row) => row.slice(names.length).some(Boolean));
  if (long) throw new Problem(`${title}的“${long.join(",")}”比第一行多出几项。数字里不要写千位逗号。`);
  if (kind === "pie" && series.length > 1) throw new Problem("饼图只能有一列数字。");
  return { kind, series };
}

function readFigure(text: string | undefined, title: string): number {
  const figure = Number((text ?? "").replace(/[%％\s]/g, "") || Number.NaN);
  if (Number.isNaN(figure)) throw new Problem(`${title}的数据里“${text ?? ""}”不是数字。数字里不要写单位和千位逗号。`);
  return figure;
}

/** Returns the height of a chart in a document, in pixels. Horizontal bars need space below each other. */
export function chartHeight({ kind, series }: ChartData): number {
  const bars = series.length * (series[0]?.labels.length ?? 0);
  return kind === "bar" ? Math.min(Math.max(bars * 22 + 90, 220), 760) : 260;
}

/** More say nothing, unless all figures are small. */
const MOST_DECIMALS = 3;

/** How many decimals all figures of a chart have, so that they can be compared. Those of thousands say nothing. */
function decimalsOf({ series }: ChartData): number {
  const figures = series.flatMap(({ values }) => values.map(Math.abs));
  const largest = figures.reduce((one, other) => Math.max(one, other), 0);
  if (largest >= 1000 && figures.every((figure) => Number.isInteger(figure) || figure >= 10)) return 0;
  const most = largest < 0.1 ? 2 * MOST_DECIMALS : MOST_DECIMALS;
  const decimals = figures.map((figure) => String(Number(figure.toFixed(most))).split(".")[1]?.length ?? 0);
  return Math.max(0, ...decimals);
}

/** Writes a chart's figures. */
export function figureText(chart: ChartData): (figure: number) => string {
  const decimals = decimalsOf(chart);
  const format = { minimumFractionDigits: decimals, maximumFractionDigits: decimals };
  return (figure) => figure.toLocaleString("en", format);
}

/** The same, as office programs write formats. */
export const figureFormat = (chart: ChartData): string => `#,##0.${"0".repeat(decimalsOf(chart))}`.replace(/\.$/, "");

/** How many decimals the shares of a pie have: those of its figures, where these are percentages themselves. */
export function shareDecimals(chart: ChartData): number {
  const sum = chart.series[0]!.values.reduce((total, value) => total + value, 0);
  return Math.abs(sum - 100) < 0.15 ? decimalsOf(chart) : 0;
}

export const shareFormat = (chart: ChartData): string => `0.${"0".repeat(shareDecimals(chart))}%`.replace(".%", "%");

/** The steps of a scale may have fewer decimals, and a format with optional ones would leave a point behind whole numbers. */
export const scaleFormat = (chart: ChartData): string => (decimalsOf(chart) === 0 ? "#,##0" : "General");

/** More figures than these would run into each other. */
export function showsFigures({ series }: ChartData): boolean {
  return series.length * (series[0]?.labels.length ?? 0) <= 16;
}
