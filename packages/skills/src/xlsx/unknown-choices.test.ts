import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { create } from "@velmora/documents/xml.ts";
import { expect, test } from "vitest";
import { blankWorkbook } from "./blank.ts";
import { changeWorkbook } from "./edit.ts";

test.each([
  ["words in the rule", '"大专,本科"', "高中", "大专、本科"],
  ["cells of its own sheet", "$C$1:$C$2", "看情况", "是、否"],
  ["cells of another sheet", "代码!$A$2:$A$3", "杭州", "南京、苏州"],
  ["what another cell has chosen", 'INDIRECT("代码!"&IF(C3="浙江","B2:B3","A2:A3"))', "南京", "杭州、宁波"],
  ["the same number", "代码!$A$4:$B$4", 0.09, ""],
  ["the same word in other letters", '"Yes,No"', "yes", ""],
  ["what only Excel knows", "MYFUNC($C$1)", "看情况", ""],
  ["cells that only Excel can work out", "$D$1:$D$2", "看情况", ""],
])("a value that can't be chosen is told, with those that can: %s", (_, formula, value, choices) => {
  const workbook = new Workbook(blankWorkbook());
  const rows = [
    ["学历", null, "是", "有"],
    ["地点", null, "否", "=MYFUNC(1)"],
    [null, null, "浙江"],
  ];
  const codes = [
    ["江苏", "浙江"],
    ["南京", "杭州"],
    ["苏州", "宁波"],
    ["9%", "13%"],
  ];
  changeWorkbook(workbook, [
    { op: "addSheet", name: "表", rows },
    { op: "addSheet", name: "代码", rows: codes },
  ]);
  const rules = workbook.sheet("表").framePart("dataValidations");
  const list = create(rules, "x:formula1", {}, formula);
  rules.appendChild(create(rules, "x:dataValidation", { type: "list", sqref: "B1" }, list));
  const done = changeWorkbook(workbook, [{ op: "set", sheet: "表", cell: "B1", value }]).join("\n");
  if (choices) expect(done).toContain(`下拉列表里没有 表!B1 的“${value}”（能选的是 ${choices}）`);
  else expect(done).not.toContain("下拉列表");
});
