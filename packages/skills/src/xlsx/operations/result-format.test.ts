import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { expect, test } from "vitest";
import { blankWorkbook } from "../blank.ts";
import { changeWorkbook } from "../edit.ts";

test.each([
  ["a day", "=EDATE(B2,12)", true],
  ["a day after another", "=TODAY()+7", true],
  ["some days before a day", "=EOMONTH(B2,0)-C2", true],
  ["a day, if there is one", '=IF(B2="","",B2+30)', true],
  ["a day of another sheet", "=IFERROR(VLOOKUP(A2,名单!A1:B2,2,FALSE),名单!B2)", true],
  ["the first of two days", "=MIN(B2+30,TODAY())", true],
  ["a day that others have already", '=IF(D2="","",D2+30)', true],
  ["the days since a day that others have already", '=IF(D2="","",TODAY()-D2)', false],
  ["the days since a day that nobody has yet", '=IF(F2="","",TODAY()-F2)', false],
  ["a day that is looked up in whole columns", "=VLOOKUP(A2,A:C,2,FALSE)", true],
  ["the Monday before a day", "=B2-WEEKDAY(B2,2)+1", true],
  ["a day before another, by a calculated number", "=B2-IF(C2>5,30,ROUND(C2/2,0))", true],
  ["a day before another, by the number of records", '=B2-COUNTIF(A2:A3,"甲")', true],
  ["the days since then", "=TODAY()-B2", false],
  ["the days until a year is over", "=365-TODAY()+B2", false],
  ["the days since a day that can't be told by its formula", "=TODAY()-CHOOSE(1,B2,B3)", false],
  ["a number that is looked up beside days", "=INDEX(B2:C3,MATCH(A2,A2:A3,0),2)", false],
  ["how many are left, if any", "=MAX(0,B2-TODAY())", false],
  ["a year", "=YEAR(EDATE(B2,12))", false],
  ["an answer", "=IF(B2<TODAY(),1,0)", false],
])("a new column shows %s as such: %s", (_, formula, isDay) => {
  const workbook = new Workbook(blankWorkbook());
  changeWorkbook(workbook, [
    {
      op: "addSheet",
      name: "名单",
      rows: [
        ["名称", "到期"],
        ["甲", "2027-05-01"],
      ],
    },
    {
      op: "addSheet",
      name: "表",
      rows: [
        ["名称", "签订", "天数", "完成"],
        ["甲", "2026-03-01", 2, null],
        ["乙", "2026-03-02", 2, "2026-04-01"],
      ],
    },
    { op: "set", sheet: "表", cell: "E1", value: [["新列"], [formula]] },
  ]);
  expect(workbook.isDate(workbook.sheet("表").cell(2, 5))).toBe(isDay);
});

test.each([
  ["what somebody has worked, less a break", "=C2-B2-TIME(1,0,0)", "08:15"],
  ["the same with a typed break", '=IF(C2="","",C2-B2-"1:00")', "08:15"],
  ["a night shift by MOD", "=MOD(C3-B3,1)", "08:00"],
  ["a night shift by IF", "=IF(C3<B3,C3+1-B3,C3-B3)", "08:00"],
  ["the hours of a day", "=SUMIF(A2:A3,A2,D2:D3)", "26:00"],
  ["a day and its hour", "=A2+B2", "2026-03-01 09:00"],
  ["the day of a moment", "=INT(A4)", "2026-03-03"],
  ["whole hours", "=INT((C2-B2)*24)", "9"],
  ["hours to be paid", "=(C2-B2)*24", "9.25"],
  ["the pay for long shifts", '=SUMIF(D2:D3,">"&TIME(8,0,0),E2:E3)', "300"],
  ["the days between", "=A3-A2", "1"],
  ["how many have come", "=SUBTOTAL(3,B2:B3)", "2"],
  ["the hours that can be seen", "=SUBTOTAL(109,D2:D3)", "34:00"],
])("a new column shows times as such, and numbers as numbers: %s", (_, formula, shown) => {
  const workbook = new Workbook(blankWorkbook());
  const rows = [
    ["日期", "上班", "下班", "工时", "工资"],
    ["2026-03-01", "09:00", "18:15", "26:00", 300],
    ["2026-03-02", "22:00", "06:00", "08:00", 200],
    ["2026-03-03 09:30"],
  ];
  changeWorkbook(workbook, [
    { op: "addSheet", name: "表", rows },
    { op: "set", sheet: "表", cell: "F1", value: [["新列"], [formula]] },
  ]);
  expect(workbook.text(workbook.sheet("表").cell(2, 6))).toBe(shown);
});
