// Charts of a new document. They are real ones: their data can be edited in Word.
import { OfficeFile } from "@velmora/documents/office-file.ts";
import { descendants, setAttribute } from "@velmora/documents/xml.ts";
import { ChartRun, type ChartRunOptions } from "docx/charts";
import {
  type ChartData,
  chartHeight,
  figureFormat,
  scaleFormat,
  shareFormat,
  showsFigures,
} from "../shared/chart-data.ts";
import { COLORS, FONTS } from "../shared/design.ts";
import type { Frame } from "./blocks.ts";

/** `width` is in pixels. */
export function chartRun(
  chart: ChartData,
  width: number,
  caption: string | undefined,
  { chartColors, words }: Pick<Frame, "chartColors" | "words">,
): ChartRun {
  const colorOf = (index: number) => chartColors[index % chartColors.length]!;
  const { kind, series } = chart;
  const categories = series[0]!.labels;
  const figures = series.flatMap(({ values }) => values);
  const common = {
    font: { name: FONTS.latin, color: COLORS.ink },
    chartArea: { border: "none" },
    transformation: { width, height: chartHeight(chart) },
    altText: { name: caption || words.chart, description: caption ?? "" },
  } as const;
  if (kind === "pie") {
    const slices = series.map((entry) => ({ ...entry, colors: categories.map((_, index) => colorOf(index)) }));
    return new ChartRun({
      ...common,
      type: kind,
      categories,
      series: slices,
      dataLabels: { percentage: true, numberFormat: shareFormat(chart), position: "outsideEnd" },
    });
  }
  const isLying = kind === "bar";
  return new ChartRun({
    ...common,
    type: kind,
    categories,
    series: series.map((entry, index) => ({ ...entry, color: colorOf(index) })),
    ...(kind === "line" ? { markers: true } : { gapWidth: 60, overlap: 0 }),
    ...(series.length === 1 && { legend: false }),
    dataLabels: {
      value: showsFigures(chart),
      numberFormat: figureFormat(chart),
      ...(kind === "line" && { position: "above" }),
    },
    // In a bar chart, the first category is at the top and the scale at the bottom.
    categoryAxis: { reverseOrder: isLying },
    valueAxis: {
      numberFormat: scaleFormat(chart),
      // Bars must start at 0, because people compare their lengths.
      ...(kind !== "line" && figures.every((figure) => figure >= 0) && { minimum: 0 }),
      ...(isLying && { crossesAt: "maximum" }),
    },
  } as ChartRunOptions);
}

/**
 * Puts the names of the categories below the chart, even if there are negative values. The library has no option for
 * this.
 */
export function placeChartNames(document: Uint8Array): Uint8Array {
  const file = new OfficeFile(document, "docx");
  const charts = file.list(/^word\/charts\/chart\d+\.xml$/);
  for (const part of charts) {
    for (const axis of descendants(file.xml(part), "c:catAx"))
      for (const place of descendants(axis, "c:tickLblPos")) setAttribute(place, "val", "low");
  }
  return charts.length > 0 ? file.save() : document;
}
