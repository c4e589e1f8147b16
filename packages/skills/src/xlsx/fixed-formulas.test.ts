import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { expect, test } from "vitest";
import { blankWorkbook } from "./blank.ts";
import { changeWorkbook, type WorkbookOperation } from "./edit.ts";

const set = (cell: string, ...value: (string | number)[][]): WorkbookOperation => ({
  op: "set",
  sheet: "表",
  cell,
  value,
});
const rows = [
  ["项目", "1月", "2月", "合计"],
  ["房租", 10, 20, "=SUM(B2:C2)"],
];
const april = set("D1", ["4月"], [30]);
const total = set("E1", ["合计"], ["=B2+C2+D2"]);

test("a tax is no total that has moved", () => {
  const workbook = new Workbook(blankWorkbook());
  const bill = [
    ["金额", "税", "合计"],
    [100, "=A2*0.06", "=A2+B2"],
  ];
  changeWorkbook(workbook, [{ op: "addSheet", name: "表", rows: bill }]);
  expect(changeWorkbook(workbook, [set("A2", [200, 12, "=A2+B2"])]).join()).toContain("表!B2 原来是公式");
});

test.each<[string, WorkbookOperation[], boolean]>([
  ["with the total beside it", [set("D1", ["4月", "合计"], [30, "=SUM(B2:D2)"])], false],
  ["before the total", [april, total], false],
  ["after the total", [total, april], false],
  ["with a formula that only uses it", [set("D1", ["4月", "税"], [30, "=D2*0.06"])], true],
  ["without a total", [april], true],
])("a month over a total only replaces it if that hasn't moved: %s", (_, operations, isTold) => {
  const workbook = new Workbook(blankWorkbook());
  changeWorkbook(workbook, [{ op: "addSheet", name: "表", rows }]);
  const lines = changeWorkbook(workbook, operations);
  expect(lines.filter((line) => line.includes("注意"))).toEqual(
    isTold ? [expect.stringContaining("表!D2 原来是公式")] : [],
  );
});
