import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { expect, test } from "vitest";
import { blankWorkbook } from "./blank.ts";
import { changeWorkbook } from "./edit.ts";

test.each([
  [
    "its last record",
    [
      ["甲", 2, "=B2*3"],
      ["乙", 5, "=B3*3"],
      ["合计", "=SUM(B2:B2)", "=SUM(C2:C2)"],
    ],
    "B4（不含 B3）、C4（不含 C3）",
  ],
  [
    "nothing",
    [
      ["甲", 2],
      ["乙", 5],
      ["合计", "=SUM(B2:B3)"],
    ],
    undefined,
  ],
  [
    "a tax, which is calculated otherwise",
    [
      ["甲", 2],
      ["乙", 5],
      ["税", "=SUM(B2:B3)*0.13"],
      ["合计", "=SUM(B2:B3)"],
    ],
    undefined,
  ],
  [
    "a fee, as it says",
    [
      ["甲", 2],
      ["税费", 5],
      ["合计（未税）", "=SUM(B2:B2)"],
    ],
    undefined,
  ],
  [
    "other months, as it says",
    [
      ["1月", 2],
      ["2月", 5],
      ["合计（1月）", "=SUM(B2:B2)"],
    ],
    undefined,
  ],
  [
    "a target",
    [
      ["甲", 2],
      ["目标", 5],
      ["合计", "=SUM(B2:B2)"],
    ],
    undefined,
  ],
  [
    "other quarters",
    [
      ["一月", 2],
      ["四月", 5],
      ["一季度", "=SUM(B2:B2)"],
    ],
    undefined,
  ],
])("a total that leaves out %s", (_, records, named) => {
  const rows = [["品名", "数量", "金额"], ...records];
  const lines = changeWorkbook(new Workbook(blankWorkbook()), [{ op: "addSheet", name: "表", rows }]);
  const told = lines.find((line) => line.includes("不含"));
  expect(told).toEqual(named && `注意：这些合计没有加到最后一行：${named.replaceAll(/(?=[BC]4)/g, "表!")}。漏了就改`);
});
