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
    // The first category stands on top. The library's type forgets this direction.
    catAxisOrientation: (kind === "bar" ? "maxMin" : "minMax") as "minMax",
    // So the scale would stand above it.
    ...(kind === "bar" && { valAxisLabelPos: "high" }),
    // The length of a bar is its message. Left to itself, PowerPoint begins near the smallest one.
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
