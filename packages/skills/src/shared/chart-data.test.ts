import { expect, test } from "vitest";
import { type ChartData, figureFormat, figureText, scaleFormat, shareFormat } from "./chart-data.ts";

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

test.each([
  [[41.5, 33, 20, 5.5], "0.0%"],
  [[60, 40], "0%"],
  [[1.5, 33], "0%"],
])("a pie shows percentages as they were given: %j", (values, format) => {
  expect(shareFormat({ kind: "pie", series: [{ name: "", labels: values.map(String), values }] })).toBe(format);
});
