// Charts of a new deck. They are real ones: their data can be edited in PowerPoint.
import type { Code } from "mdast";
import type PptxGenJS from "pptxgenjs";
import { figureFormat, readChart, showsFigures } from "../shared/chart-data.ts";
import type { Box, DeckStyle } from "./style.ts";

export function addChart(slide: PptxGenJS.Slide, code: Code, box: Box, { colors, chartColors }: DeckStyle): void {
  const chart = readChart(code);
  const { kind, series } = chart;
  const type = kind === "column" ? "bar" : kind;
  const text = { fontSize: 12, color: colors.ink };
  const figures = figureFormat(chart);
  const isPie = type === "pie";
  const hasNegative = series.some(({ values }) => values.some((value) => value < 0));
  slide.addChart(type, series, {
    ...box,
    barDir: kind === "bar" ? "bar" : "col",
    barGapWidthPct: 60,
    chartColors: isPie ? chartColors : chartColors.slice(0, series.length),
    showLegend: isPie || series.length > 1,
    legendPos: "b",
    legendFontSize: text.fontSize,
    legendColor: text.color,
    showValue: !isPie && showsFigures(chart),
    showPercent: isPie,
    dataLabelFontSize: isPie ? 14 : 11,
    dataLabelColor: isPie ? colors.onAccent : text.color,
    dataLabelFormatCode: isPie ? "0%" : figures,
    dataLabelPosition: type === "bar" ? "outEnd" : type === "line" ? "t" : "ctr",
    catAxisLabelFontSize: text.fontSize,
    catAxisLabelColor: text.color,
    // The first category is at the top. The library's type doesn't know this direction.
    catAxisOrientation: (kind === "bar" ? "maxMin" : "minMax") as "minMax",
    // With that direction, the scale would be at the top.
    ...(kind === "bar" && { valAxisLabelPos: "high" }),
    // Bars must start at 0, because people compare their lengths. By default, PowerPoint starts near the smallest
    // value.
    ...(type === "bar" && !hasNegative && { valAxisMinVal: 0 }),
    valAxisLabelFontSize: 11,
    valAxisLabelColor: colors.muted,
    valAxisLabelFormatCode: figures,
    valAxisLineShow: false,
    valGridLine: { color: colors.line, size: 0.75 },
    catGridLine: { style: "none" },
    lineSize: 2.5,
    lineDataSymbolSize: 7,
  });
}
