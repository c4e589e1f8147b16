import { expect, test } from "vitest";
import { type ChartData, figureFormat, figureText, scaleFormat } from "./chart-data.ts";

test.each([
  ["with decimals", [33, 20.5, 3], "33.0 20.5 3.0", "#,##0.0", "General"],
  ["whole", [1200, 3], "1,200 3", "#,##0", "#,##0"],
  ["thousands", [1200.5, 33.25], "1,201 33", "#,##0", "#,##0"],
  ["very small", [0.0005, 0.002], "0.0005 0.0020", "#,##0.0000", "General"],
])("all figures of a chart have the same decimals: %s", (_, values, shown, format, scale) => {
  const chart: ChartData = { kind: "column", series: [{ name: "", labels: values.map(String), values }] };
  expect(values.map(figureText(chart)).join(" ")).toBe(shown);
  expect([figureFormat(chart), scaleFormat(chart)]).toEqual([format, scale]);
});
