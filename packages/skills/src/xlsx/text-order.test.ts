import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { expect, test } from "vitest";
import { blankWorkbook } from "./blank.ts";
import { changeWorkbook } from "./edit.ts";
import { inOrder } from "./text-order.ts";

test("a tidied table is sorted as people count", () => {
  const workbook = new Workbook(blankWorkbook());
  const months = ["十二月", "10月", "2月份", "一月", "0.5mm", "0.45mm", "第三季度", "第二季度", "三星", "华为"];
  changeWorkbook(workbook, [
    { op: "addSheet", name: "表", rows: [["期间"], ...months.map((month) => [month])] },
    { op: "tidy", from: "表", name: "整理", sort: "期间" },
  ]);
  const sorted = [...workbook.sheet("整理").rows.values()].map(({ cells }) => workbook.text(cells.get(1)));
  expect(sorted.slice(1)).toEqual([
    "0.45mm",
    "0.5mm",
    "一月",
    "2月份",
    "10月",
    "十二月",
    "第二季度",
    "第三季度",
    "华为",
    "三星",
  ]);
});

test.each([
  [
    ["10月.xlsx", "11月.xlsx", "1月.xlsx", "2月.xlsx"],
    ["1月.xlsx", "2月.xlsx", "10月.xlsx", "11月.xlsx"],
  ],
  [
    ["一月", "三月", "二月", "十月"],
    ["一月", "二月", "三月", "十月"],
  ],
  // Only numbers are put right.
  [
    ["上海", "北京", "广州"],
    ["上海", "北京", "广州"],
  ],
  // Somebody has chosen this one.
  [
    ["2月", "10月", "1月"],
    ["2月", "10月", "1月"],
  ],
])("files are taken in the order of their months if a folder has listed them: %j", (files, ordered) => {
  expect(inOrder(files)).toEqual(ordered);
});
