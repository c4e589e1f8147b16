import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { expect, test } from "vitest";
import { expectWhole } from "../shared/test-office-file.ts";
import { blankWorkbook } from "./blank.ts";
import { changeWorkbook } from "./edit.ts";
import { tableIn } from "./new-table.ts";

type Rows = (string | number | null)[][];

const NOTE = ["备注：以上金额均含税，请在月底以前报销，逾期不再受理"];

test("a note that is longer than a page is wide is wrapped below all columns", () => {
  const workbook = new Workbook(blankWorkbook());
  const rows = [["项目", "金额"], ["场地", 30], [NOTE.join().repeat(3)], NOTE];
  changeWorkbook(workbook, [{ op: "addSheet", name: "表", rows }]);
  const sheet = workbook.sheet("表");
  expect(sheet.mergedAreas()).toEqual(["A3:B3"]);
  expect(Number(sheet.rows.get(3)?.attributes.ht)).toBeGreaterThan(60);
  expectWhole(workbook.save());
});

test.each<[string, Rows, { names: number; last: number }]>([
  ["a title and a note", [["费用"], ["序号", "项目", "金额"], [1, "场地", 30], [], NOTE], { names: 2, last: 3 }],
  ["two columns", [["费用"], ["项目", "金额"], ["场地", 30], NOTE], { names: 2, last: 3 }],
  ["days as names", [["3月考勤"], ["姓名", 1, 2, 3], ["张三", 8, 8, 8]], { names: 2, last: 3 }],
  ["rows that wait to be filled", [["领用"], ["序号", "物品", "数量"], [1], [2], NOTE], { names: 2, last: 4 }],
  ["data without names", [["销售"], ["1月", 10, 20], ["2月", 30, 40]], { names: 1, last: 3 }],
  ["a form", [["登记表"], ["姓名", null, "性别", null], ["部门", null, "电话", null], ["意见"]], { names: 1, last: 4 }],
  [
    "a filled form",
    [["登记表"], ["姓名", "张三", "性别", "男"], ["生日", "1990-02-03", "部门", "财务"], ["备注", "无"]],
    { names: 1, last: 4 },
  ],
  ["a list to be checked", [["检查内容，含标准", "结果", "签字"], NOTE, NOTE], { names: 1, last: 3 }],
])("in a new sheet, titles and notes are no part of the table: %s", (_, rows, { names, last }) => {
  const workbook = new Workbook(blankWorkbook());
  const operations = [{ op: "addSheet" as const, name: "表", rows }];
  changeWorkbook(workbook, operations);
  const dressed = [...workbook.sheet("表").rows].filter(([, { attributes }]) => attributes.ht).map(([row]) => row);
  expect([dressed[0], dressed.at(-1)]).toEqual([names, last]);
});

test("a table from a file may have more rows than a function can have arguments", () => {
  const rows = [["单号", "数量"], ...Array.from({ length: 200_000 }, () => ["A1", 2])];
  const whole = { top: 1, left: 1, bottom: rows.length, right: 2 };
  expect(tableIn(rows, whole)).toEqual(whole);
});
