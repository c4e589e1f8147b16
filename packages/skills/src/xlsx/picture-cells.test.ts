import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { expect, test } from "vitest";
import { expectWhole } from "../shared/test-office-file.ts";
import { blankWorkbook } from "./blank.ts";
import { changeWorkbook } from "./edit.ts";

test("pictures that WPS has put into cells stay pictures in a tidied or stacked table", () => {
  const workbook = new Workbook(blankWorkbook());
  const rows = [
    ["图片", "价格"],
    [null, 12],
    [null, 20],
  ];
  changeWorkbook(workbook, [{ op: "addSheet", name: "价目", rows }]);
  for (const row of [2, 3]) {
    const cell = workbook.sheet("价目").editCell(row, 1);
    workbook.setResult(cell, `=DISPIMG("ID_${row}",1)`);
    cell.formula = `_xlfn.DISPIMG("ID_${row}",1)`;
  }
  const lines = changeWorkbook(workbook, [
    { op: "tidy", from: "价目", name: "整理", sort: "-价格" },
    { op: "stack", name: "全部", sheets: ["价目", "整理"] },
  ]);
  const pictures = [...workbook.sheet("全部").rows.values()].flatMap(({ cells }) => cells.get(1)?.formula ?? []);
  expect(pictures).toEqual([2, 3, 3, 2].map((row) => `_xlfn.DISPIMG("ID_${row}",1)`));
  expect(lines.join()).not.toContain("未能重算");
  expectWhole(workbook.save());
});
