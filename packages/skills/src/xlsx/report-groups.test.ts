import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { attribute, child, create, descendants, insert } from "@velmora/documents/xml.ts";
import { expect, test } from "vitest";
import { expectWhole } from "../shared/test-office-file.ts";
import { blankWorkbook } from "./blank.ts";
import { changeWorkbook, type WorkbookOperation } from "./edit.ts";

type Row = (string | number | null)[];

const ORDERS: Row[] = [
  ["日期", "客户", "类别", "金额"],
  ["2026-01-05", "甲", "运费", 10],
  ["2026-02-03", "乙", "材料", 30],
  ["2026-03-09", "甲", "运费", 40],
];
const APRIL: WorkbookOperation = {
  op: "insertRows",
  sheet: "订单",
  before: 5,
  rows: [
    ["2026-04-02", "丙", "差旅", 60],
    ["2026-04-08", "甲", "运费", 5],
  ],
};
const sheet = (name: string, rows: Row[]): WorkbookOperation => ({ op: "addSheet", name, rows });
const summary = (wish: object) =>
  ({
    op: "summary",
    from: "订单",
    name: "报表",
    values: [{ column: "金额", calc: "sum" }],
    ...wish,
  }) as WorkbookOperation;
const chart = (...values: string[]): WorkbookOperation => ({
  op: "chart",
  from: "报表",
  type: "line",
  labels: "日期",
  values,
});

/** Changes a workbook that was made and saved before. */
function change(made: WorkbookOperation[], ...operations: WorkbookOperation[]) {
  const first = new Workbook(blankWorkbook());
  changeWorkbook(first, [sheet("订单", ORDERS), ...made]);
  const workbook = new Workbook(first.save());
  const lines = changeWorkbook(workbook, operations);
  const bytes = workbook.save();
  expectWhole(bytes);
  const saved = new Workbook(bytes);
  const { rows, used } = saved.sheet("报表");
  const report = Array.from({ length: used!.bottom }, (_, at) =>
    Array.from({ length: used!.right }, (_, column) => saved.text(rows.get(at + 1)?.cells.get(column + 1))).join(" "),
  );
  const charts = saved.file.list(/charts\/chart/).map((part) => saved.file.xml(part));
  const shown = charts.flatMap((one) => descendants(one, "c:f").map((formula) => formula.textContent));
  return { lines, report, shown };
}

test("a summary with its chart gets new months and kinds of cost in their places, and says so", () => {
  const { lines, report, shown } = change([summary({ by: ["日期:月"], across: "类别" }), chart("运费", "材料")], APRIL);
  expect(report).toEqual([
    "日期 运费 材料 差旅 合计",
    "2026-01-01 10 0 0 10",
    "2026-02-01 0 30 0 30",
    "2026-03-01 40 0 0 40",
    "2026-04-01 5 0 60 65",
    "合计 55 30 60 145",
  ]);
  expect(lines.slice(1, 3)).toEqual(["报表 加了新的行“2026年4月”", "报表 加了新的列“差旅”"]);
  expect(shown.filter((_, at) => at % 3 === 2)).toEqual(["B", "C", "D"].map((name) => `'报表'!$${name}$2:$${name}$5`));
});

test("a summary gets new groups also if some records are without a name", () => {
  const unnamed: WorkbookOperation = { op: "set", sheet: "订单", cell: "B3", value: "" };
  const { report } = change([unnamed, summary({ by: ["客户"] })], APRIL);
  expect(report).toEqual(["客户 金额合计", "甲 55", "丙 60", "（空白） 30", "合计 145"]);
});

const inMonth = (row: number) => `=SUMIFS(订单!D:D,订单!A:A,">="&A${row},订单!A:A,"<"&EDATE(A${row},1))`;
const ofMonth = (row: number) => `=SUMPRODUCT((TEXT(订单!$A$2:$A$4,"m月")=A${row})*订单!$D$2:$D$4)`;

test.each<[string, WorkbookOperation, WorkbookOperation[], string[]]>([
  [
    "months that are dates, the newest first",
    sheet("报表", [
      ["月份", "金额", "累计"],
      ["2026-03-01", inMonth(2), "=SUM(B2:B$4)"],
      ["2026-02-01", inMonth(3), "=SUM(B3:B$4)"],
      ["2026-01-01", inMonth(4), "=SUM(B4:B$4)"],
    ]),
    [APRIL, { op: "insertRows", sheet: "订单", before: 7, rows: [["2026-05-06", "甲", "运费", 5]] }],
    [
      "月份 金额 累计",
      "2026-05-01 5 150",
      "2026-04-01 65 145",
      "2026-03-01 40 80",
      "2026-02-01 30 40",
      "2026-01-01 10 10",
    ],
  ],
  [
    "months that are texts",
    sheet("报表", [
      ["月份", "金额", "占比"],
      ["1月", ofMonth(2), "=B2/B$5"],
      ["2月", ofMonth(3), "=B3/B$5"],
      ["3月", ofMonth(4), "=B4/B$5"],
      ["合计", "=SUM(B2:B4)", null],
    ]),
    [{ ...APRIL, rows: [["2026-04-02", "丙", "差旅", 80]] } as WorkbookOperation],
    ["月份 金额 占比", "1月 10 0.0625", "2月 30 0.1875", "3月 40 0.25", "4月 80 0.5", "合计 160 "],
  ],
  [
    "months that are texts, the newest first",
    sheet("报表", [
      ["月份", "金额"],
      ["3月", ofMonth(2)],
      ["2月", ofMonth(3)],
      ["1月", ofMonth(4)],
    ]),
    [APRIL],
    ["月份 金额", "4月 65", "3月 40", "2月 30", "1月 10"],
  ],
  [
    "months that are texts, after the turn of a year",
    sheet("报表", [["月份", "金额"], ...["12月", "1月", "2月", "3月"].map((name, at) => [name, ofMonth(at + 2)])]),
    [APRIL, { op: "insertRows", sheet: "订单", before: 7, rows: [["2026-05-06", "甲", "运费", 5]] }],
    ["月份 金额", "12月 0", "1月 10", "2月 30", "3月 40", "4月 65", "5月 5"],
  ],
  [
    "a month that is in both, and records that are written one by one",
    summary({ by: ["日期:月", "客户"] }),
    [
      { op: "insertRows", sheet: "订单", before: 3, rows: [["2026-01-31", "乙", "运费", 1]] },
      { op: "insertRows", sheet: "订单", before: 6 },
      { op: "set", sheet: "订单", cell: "A6", value: [["2026-03-31", "甲", "运费", 2]] },
    ],
    ["日期 客户 金额合计", "2026-01-01 甲 10", "2026-01-01 乙 1", "2026-02-01 乙 30", "2026-03-01 甲 42", "合计  83"],
  ],
  [
    "a year below a single one, and its month beside the others",
    summary({ by: ["日期:年"], across: "日期:月" }),
    [{ ...APRIL, rows: [["2027-01-05", "甲", "运费", 7]] } as WorkbookOperation],
    [
      "日期 2026-01-01 2026-02-01 2026-03-01 2027-01-01 合计",
      "2026-01-01 10 30 40 0 80",
      "2027-01-01 0 0 0 7 7",
      "合计 10 30 40 7 87",
    ],
  ],
  [
    "a month that the agent adds itself",
    summary({ by: ["日期:月"] }),
    [APRIL, { op: "insertRows", sheet: "报表", before: 5, rows: [["2026-04-01"]] }],
    ["日期 金额合计", "2026-01-01 10", "2026-02-01 30", "2026-03-01 40", "2026-04-01 65", "合计 145"],
  ],
])("a report gets new groups: %s", (_, made, operations, expected) => {
  expect(change([made], ...operations).report).toEqual(expected);
});

test("a report whose formulas call the records by names gets new customers", () => {
  const workbook = new Workbook(blankWorkbook());
  const row = (at: number) => [at === 2 ? "甲" : "乙", `=SUMIFS(金额列,客户列,A${at},Date,">"&DATE(2026,1,1))`];
  changeWorkbook(workbook, [sheet("订单", ORDERS)]);
  const names = insert(workbook.root, create(workbook.root, "x:definedNames"), child(workbook.root, "x:calcPr"));
  for (const [name, column] of Object.entries({ Date: "A", 客户列: "B", 金额列: "D" }))
    insert(names, create(names, "x:definedName", { name }, `订单!$${column}$2:$${column}$4`));
  changeWorkbook(workbook, [sheet("报表", [["客户", "金额"], row(2), row(3)])]);
  expect(changeWorkbook(workbook, [APRIL])).toContain("报表 加了新的行“丙”");
  expect(workbook.text(workbook.sheet("报表").cell(4, 2))).toBe("60");
});

test("what reaches to the last column of a report still ends there beside a new month", () => {
  const workbook = new Workbook(blankWorkbook());
  const count = "COUNT(报表!B1:XFD1)";
  changeWorkbook(workbook, [
    sheet("订单", ORDERS),
    summary({ by: ["客户"], across: "日期:月" }),
    sheet("另表", [["月数"], [`=${count}`]]),
  ]);
  const widths = workbook.sheet("报表").framePart("cols");
  insert(widths, create(widths, "x:col", { min: 6, max: 16_384, width: 9 }));
  changeWorkbook(workbook, [APRIL]);
  expect(attribute(descendants(widths, "x:col").at(-1), "max")).toBe("16384");
  expect(workbook.sheet("另表").cell(2, 1)?.formula).toBe(count);
});

const ofCustomer = (row: number) => `=SUMIFS(订单!$D$2:$D$4,订单!$B$2:$B$4,A${row})`;

test.each<[string, Row[], string | undefined]>([
  [
    "somebody has typed a plan beside them",
    [
      ["客户", "计划", "实际"],
      ["甲", 100, ofCustomer(2)],
      ["乙", 100, ofCustomer(3)],
    ],
    "注意：报表 没有“丙”的行，新记录没有算进去，要补上",
  ],
  [
    "the formulas name them",
    [
      ["月份", "金额"],
      ["2月", "=SUMPRODUCT((MONTH(订单!$A$2:$A$4)=2)*订单!$D$2:$D$4)"],
      ["3月", "=SUMPRODUCT((MONTH(订单!$A$2:$A$4)=3)*订单!$D$2:$D$4)"],
    ],
    "注意：报表!B2:B3 没有算进 订单 第 5、6 行的新记录，可能缺一组（如新的月份），要补上",
  ],
  [
    "its form has empty rows for them",
    [
      ["客户", "金额"],
      ["甲", ofCustomer(2)],
      ["乙", ofCustomer(3)],
      [null, '=IF(A4="","",SUMIFS(订单!$D$2:$D$4,订单!$B$2:$B$4,A4))'],
    ],
    "注意：报表 没有“丙”的行，新记录没有算进去，要补上",
  ],
  [
    "but not if it has a row for all others",
    [
      ["客户", "金额"],
      ["甲", ofCustomer(2)],
      ["其他", "=SUM(订单!$D$2:$D$4)-B2"],
    ],
    undefined,
  ],
  [
    "it lacked records before",
    [
      ["客户", "金额"],
      ["甲", "=SUMIFS(订单!$D$2:$D$3,订单!$B$2:$B$3,A2)"],
    ],
    "注意：报表!B2 引用的区域原来就没到 订单 的最后一条记录，也不含新行，要核对",
  ],
])("a report whose groups can't be completed is named: %s", (_, rows, line) => {
  const { lines, report } = change([sheet("报表", rows)], APRIL);
  expect([lines[1], report.length]).toEqual([line, rows.length]);
});

test.each<[string, Row[], boolean]>([
  [
    "the names of months",
    [
      ["1月", ofMonth(2)],
      ["2月", ofMonth(3)],
    ],
    true,
  ],
  ["the English names of months", [["Jan", '=SUMPRODUCT((TEXT(订单!$A$2:$A$4,"mmm")=A2)*订单!$D$2:$D$4)']], true],
  ["the numbers of months", [[1, "=SUMPRODUCT((MONTH(订单!$A$2:$A$4)=A2)*订单!$D$2:$D$4)"]], true],
  [
    "the first days of months",
    [
      ["2026-01-01", inMonth(2)],
      ["2026-02-01", inMonth(3)],
    ],
    false,
  ],
  [
    "customers",
    [
      ["甲", ofCustomer(2)],
      ["乙", ofCustomer(3)],
    ],
    false,
  ],
  [
    "customers, one of whom is called May",
    [["May", '=SUMIFS(订单!$D$2:$D$4,订单!$B$2:$B$4,"甲",订单!$A$2:$A$4,">="&DATE(2026,1,1))']],
    false,
  ],
])("whoever adds a new year's January hears if a report by %s adds it to the last one", (_, rows, isTold) => {
  const january: WorkbookOperation = { ...APRIL, rows: [["2027-01-08", "甲", "运费", 7]] } as WorkbookOperation;
  const { lines } = change([sheet("报表", [["组", "金额"], ...rows])], january);
  expect(lines.join("\n").includes("报表 的月份不分年份，2027 年的新记录和往年同月加在一起了")).toBe(isTold);
});

test.each([
  ["2026-12-05", "2027-01-06", true],
  // The note came with December.
  ["2026-12-05", "2027-12-06", false],
  // A single record of the year before has begun the list.
  ["2025-12-31", "2026-12-06", true],
])("a month that comes again is told once, also in a list that began in March: %s, %s", (second, third, isTold) => {
  const months = [["月"], ...[2, 3, 4].map((row) => [`=MONTH(A${row})`])];
  const { lines } = change(
    [
      { op: "set", sheet: "订单", cell: "A2", value: [["2026-03-05"], [second], [third]] },
      { op: "set", sheet: "订单", cell: "E1", value: months },
      sheet("报表", [
        ["Month", "金额"],
        [3, "=SUMIFS(订单!$D$2:$D$4,订单!$E$2:$E$4,A2)"],
      ]),
    ],
    { op: "insertRows", sheet: "订单", before: 5, rows: [["2027-03-08", "甲", "运费", 7]] },
  );
  expect(lines.join("\n").includes("2027 年的新记录和往年同月加在一起了")).toBe(isTold);
});

test("a report on birthdays isn't said to mix their years", () => {
  const born = [["1988-01-08"], ["1990-02-03"], ["1992-03-05"]];
  const { lines } = change(
    [
      sheet("报表", [
        ["月份", "金额"],
        ["1月", ofMonth(2)],
      ]),
      { op: "set", sheet: "订单", cell: "A2", value: born },
    ],
    { op: "insertRows", sheet: "订单", before: 5, rows: [["2001-01-09", "甲", "运费", 7]] },
  );
  expect(lines.join("\n")).not.toContain("不分年份");
});

test("notes below the total of a report are no records that its chart lacks", () => {
  const notes = ["说明", "数据来自订单"].map(
    (value, at): WorkbookOperation => ({ op: "set", sheet: "报表", cell: `A${7 + at}`, value }),
  );
  const { lines } = change([summary({ by: ["日期:月"] }), chart("金额合计")], ...notes);
  expect(lines).toEqual(["写入 报表!A7", "写入 报表!A8"]);
});
