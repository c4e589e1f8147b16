import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { attribute, create, descendants, remove } from "@velmora/documents/xml.ts";
import { expect, test } from "vitest";
import { expectWhole } from "../shared/test-office-file.ts";
import { blankWorkbook } from "./blank.ts";
import { changeWorkbook, type WorkbookOperation } from "./edit.ts";

type Row = (string | number | null)[];

/** Saves the workbook and opens it again. */
function saved(sheets: Record<string, Row[]>): Workbook {
  const workbook = new Workbook(blankWorkbook());
  changeWorkbook(
    workbook,
    Object.entries(sheets).map(([name, rows]) => ({ op: "addSheet", name, rows })),
  );
  return new Workbook(workbook.save());
}

function change(workbook: Workbook, ...operations: WorkbookOperation[]): { lines: string[]; workbook: Workbook } {
  const lines = changeWorkbook(workbook, operations);
  const bytes = workbook.save();
  expectWhole(bytes);
  return { lines, workbook: new Workbook(bytes) };
}

const insert = (before: number, ...rows: Row[]): WorkbookOperation => ({ op: "insertRows", sheet: "表", before, rows });

function column(workbook: Workbook, letter: string, name = "表"): string[] {
  const sheet = workbook.sheet(name);
  return Array.from({ length: sheet.used!.bottom }, (_, index) =>
    workbook.text(sheet.cell(index + 1, letter.charCodeAt(0) - 64)),
  );
}

const LEDGER: Row[] = [
  ["摘要", "收入", "支出", "余额"],
  ["期初", null, null, 100],
  ["房租", null, 30, "=D2+B3-C3"],
  ["货款", 50, null, "=D3+B4-C4"],
];
/** An account book with two totals for each month, whose balance the next month continues. */
const ACCOUNT: Row[] = [
  ["日期", "摘要", "借方", "方向", "余额"],
  ["2026-01-01", "期初", null, "借", 100],
  ["2026-01-05", "收款", 50, "借", "=E2+C3"],
  ["2026-01-31", "本月合计", "=SUM(C3:C3)", "借", "=E3"],
  ["2026-01-31", "本年累计", "=C4", "借", "=E3"],
  ["2026-02-03", "收款", 30, "借", "=E5+C6"],
];
const MONTHS: Row[] = [
  ["月份", "金额", "累计", "占比", "已缴", "环比"],
  ["1月", 10, "=SUM(B$2:B2)", "=B2/SUM(B$2:B$4)", "=C2*2-SUM(E$1:E1)", null],
  ["2月", 20, "=SUM(B$2:B3)", "=B3/SUM(B$2:B$4)", "=C3*2-SUM(E$1:E2)", "=B3/B2"],
  ["3月", 10, "=SUM(B$2:B4)", "=B4/SUM(B$2:B$4)", "=C4*2-SUM(E$1:E3)", "=B4/B3"],
  ["合计", "=SUM(B2:B4)", null, "=SUM(D2:D4)", "=SUM(E2:E4)", null],
];
const FIRST: Row[] = [
  ["月份", "销量", "金额"],
  ["1月", 10, "=B2*3"],
  ["合计", "=SUM(B2:B2)", "=SUM(C2)"],
];
/** The first reading was typed, so only one row takes it from the month before. */
const METER: Row[] = [
  ["月份", "上期读数", "本期读数", "用量"],
  ["1月", 100, 130, "=C2-B2"],
  ["2月", "=C2", 150, "=C3-B3"],
  ["合计", null, null, "=SUM(D2:D3)"],
];
/** A table with formulas as people type them, without "$". */
const BY_HAND: Row[] = [
  ["月份", "金额", "累计", "占比"],
  ["1月", 10, "=SUM(B2:B2)", "=B2/SUM(B2:B4)"],
  ["2月", 20, "=SUM(B2:B3)", "=B3/SUM(B2:B4)"],
  ["3月", 10, "=SUM(B2:B4)", "=B4/SUM(B2:B4)"],
  ["全年", "=SUM(B2:B4)", null, null],
];
const NEWEST_FIRST: Row[] = [
  ["摘要", "金额", "余额"],
  ["货款", 50, "=C3+B2"],
  ["房租", -30, "=C4+B3"],
  ["期初", null, 100],
  ["合计", "=SUM(B2:B4)", null],
];

/** The last record has a discount. */
const EXCEPTIONS: Row[] = [
  ["品名", "数量", "金额"],
  ["甲", 1, "=B2*10"],
  ["乙", 2, "=B3*10"],
  ["丙", 3, "=B4*5"],
];

const EMPTY_ROW: WorkbookOperation = { op: "insertRows", sheet: "表", before: 4 };

test.each<[string, Row[], WorkbookOperation[], string, string[]]>([
  ["a balance at the end", LEDGER, [insert(5, ["运费", null, 5])], "D", ["余额", "100", "70", "120", "115"]],
  ["a balance in the middle", LEDGER, [insert(4, ["运费", null, 5])], "D", ["余额", "100", "70", "65", "115"]],
  [
    "a closing balance",
    [...LEDGER, ["期末", null, null, "=D4"]],
    [insert(5, ["运费", null, 5])],
    "D",
    ["余额", "100", "70", "120", "115", "115"],
  ],
  ["a meter", METER, [insert(4, ["3月", null, 190])], "D", ["用量", "30", "20", "40", "90"]],
  ["a meter's forgotten month", METER, [insert(3, ["1月底", null, 140])], "D", ["用量", "30", "10", "10", "50"]],
  [
    "an account book",
    ACCOUNT,
    [insert(4, ["2026-01-09", "收款", 7, "借"])],
    "E",
    ["余额", "100", "150", "157", "157", "157", "187"],
  ],
  [
    "an account book after the totals of a month",
    ACCOUNT.slice(0, 5),
    [insert(6, ["2026-02-01", "收款", 7, "借"])],
    "E",
    ["余额", "100", "150", "150", "150", "157"],
  ],
  ["a balance with one record", LEDGER.slice(0, 3), [insert(3, ["利息", 1])], "D", ["余额", "100", "101", "71"]],
  ["empty rows", LEDGER, [EMPTY_ROW], "D", ["余额", "100", "70", "", "120"]],
  [
    "a running sum",
    MONTHS,
    [insert(5, ["4月", 10]), insert(6, ["5月", 50])],
    "C",
    ["累计", "10", "30", "40", "50", "100", ""],
  ],
  ["a running sum in the middle", MONTHS, [insert(4, ["补", 5])], "C", ["累计", "10", "30", "35", "45", ""]],
  ["shares", MONTHS, [insert(5, ["4月", 40])], "D", ["占比", "0.125", "0.25", "0.125", "0.5", "1"]],
  ["what is paid so far", MONTHS, [insert(5, ["4月", 5])], "E", ["已缴", "20", "40", "20", "10", "90"]],
  ["the month before", MONTHS, [insert(4, ["补", 40])], "F", ["环比", "", "2", "2", "0.25", ""]],
  [
    "sums so far that were typed by hand",
    BY_HAND,
    [insert(5, ["4月", 40]), insert(4, ["补", 20])],
    "C",
    ["累计", "10", "30", "50", "60", "100", ""],
  ],
  [
    "shares that were typed by hand",
    BY_HAND,
    [insert(5, ["4月", 40]), insert(4, ["补", 20])],
    "D",
    ["占比", "0.1", "0.2", "0.2", "0.1", "0.4", ""],
  ],
  ["a single record", FIRST, [insert(3, ["2月", 20])], "C", ["金额", "30", "60", "90"]],
  ["amounts after an exception", EXCEPTIONS, [insert(5, ["丁", 4])], "C", ["金额", "10", "20", "15", "40"]],
  ["the newest first", NEWEST_FIRST, [insert(2, ["利息", 1])], "C", ["余额", "121", "120", "70", "100", ""]],
  ["the newest first, in between", NEWEST_FIRST, [insert(3, ["利息", 1])], "C", ["余额", "121", "71", "70", "100", ""]],
  [
    "a total that was copied one row too far",
    [["金额"], [1], [2], [3], ["=SUM(A2:A4)", "合计"], ["=SUM(A3:A5)"]],
    [insert(5, [4])],
    "A",
    ["金额", "1", "2", "3", "4", "10", "17"],
  ],
  ["a total above the newest", NEWEST_FIRST, [insert(2, ["利息", 1])], "B", ["金额", "1", "50", "-30", "", "21"]],
])("new records continue %s", (_, rows, operations, letter, expected) => {
  const { workbook } = change(saved({ 表: rows }), ...operations);
  expect(column(workbook, letter)).toEqual(expected);
});

test("reports include records that are added at the end, but formulas for a part of a table aren't extended", () => {
  const books = saved({
    表: LEDGER,
    报表: [["=SUM(表!C3:C4)", '=SUMIFS(表!$C$2:$C$4,表!$A$2:$A$4,"房租")', "=SUM(表!C4:C4)", "=表!D4"]],
  });
  const { workbook, lines } = change(books, insert(5, ["房租", null, 5]), insert(6, ["合计", null, "=SUM(C2:C5)"]));
  expect(lines[0]).toContain("引用整列数据的 报表!A1、报表!B1 已延长到新行。注意：报表!D1 引用的区域只到新行旁边");
  expect(lines[1]).toBe("在 表 第 6 行前插入 1 行");
  expect(["A", "B", "C", "D"].map((letter) => column(workbook, letter, "报表")[0])).toEqual(["35", "35", "0", "120"]);
});

test("reports include records that are added above a typed sum without a name", () => {
  const workbook = saved({
    表: [
      ["项目", "金额"],
      ["房租", 10],
      ["伙食", 20],
      [null, 30],
    ],
    报表: [["合计"], ["=SUM(表!B2:B3)"]],
  });
  expect(column(change(workbook, insert(4, ["交通", 5])).workbook, "A", "报表")).toEqual(["合计", "35"]);
});

test("the totals of an account book don't count as records", () => {
  const { workbook } = change(
    saved({ 表: ACCOUNT }),
    { op: "tidy", from: "表", name: "整理" },
    { op: "summary", from: "整理", name: "按月", by: ["日期:月"], values: [{ column: "借方", calc: "sum" }] },
  );
  expect(column(workbook, "B", "按月")).toEqual(["借方合计", "50", "30", "80"]);
});

test("a total that names each record by itself is said to leave out the new one", () => {
  const { lines } = change(saved({ 表: [...LEDGER, ["合计", "=B3+B4", "=C3+C4"]] }), insert(5, ["运费", null, 5]));
  expect(lines[0]).toContain("注意：表!C6 引用的区域只到新行旁边");
});

test("the sum of a quarter neither goes on nor takes the next month in, which is said", () => {
  const rows: Row[] = [
    ["月份", "金额", "季度"],
    ["1月", 1],
    ["2月", 2],
    ["3月", 3, "=SUM(B2:B4)"],
  ];
  const { lines, workbook } = change(saved({ 表: rows }), insert(5, ["4月", 4]));
  expect(column(workbook, "C")).toEqual(["季度", "", "", "6", ""]);
  expect(lines[0]).toContain("注意：表!C4 引用的区域只到新行旁边");
});

test("a total above or beside a table is said to leave out what is written below it", () => {
  const rows: Row[] = [
    ["月份", "金额", null, "=SUM(B2:B3)"],
    ["1月", 1],
    ["2月", 2],
  ];
  const { lines } = change(saved({ 表: rows }), { op: "set", sheet: "表", cell: "A4", value: [["3月", 3]] });
  expect(lines[0]).toContain("注意：表!D1 引用的区域只到第 3 行，不含新写的行");
});

test("a new record is formatted like the others, is visible and printed, and doesn't look like the column names", () => {
  const workbook = saved({ 表: MONTHS.slice(0, 4) });
  const sheet = workbook.sheet("表");
  sheet.rows.get(4)!.attributes.hidden = "1";
  const names = descendants(workbook.root, "x:definedNames")[0]!;
  const printed = { name: "_xlnm.Print_Area", localSheetId: 0 };
  names.appendChild(create(names, "x:definedName", printed, "表!$A$1:$F$4"));
  const { workbook: changed } = change(workbook, insert(5, ["4月", 1]), insert(2, ["12月", 1]));
  const [styles, hidden] = [2, 3, 6].reduce<[(number | undefined)[], boolean[]]>(
    ([one, other], row) => [
      [...one, changed.sheet("表").cell(row, 2)?.style],
      [...other, changed.sheet("表").isHidden(row)],
    ],
    [[], []],
  );
  expect([new Set(styles).size, hidden]).toEqual([1, [false, false, false]]);
  expect(descendants(changed.root, "x:definedName").map((name) => name.textContent)).toEqual([
    "'表'!$1:$1",
    "表!$A$1:$F$6",
  ]);
});

/** A table that was made with Ctrl+T, with a rule, a filter and a list to choose from. */
function withTable(): Workbook {
  const workbook = saved({
    订单: [
      ["月份", "数量 ", "金额"],
      ["1月", 3, 30],
      ["2月", 5, 50],
    ],
    报表: [[0, "=SUM(订单!B2:B3)"]],
  });
  const sheet = workbook.sheet("订单");
  const columns = ["月份", "数量 ", "金额"].map((name, index) => `<tableColumn id="${index + 1}" name="${name}"/>`);
  const part = workbook.file.add(
    "xl/tables/table",
    "xml",
    `<table xmlns="${workbook.root.namespaceURI}" id="1" name="订单表" displayName="订单表" ref="A1:C3"><autoFilter ref="A1:C3"/><tableColumns count="3">${columns.join("")}</tableColumns></table>`,
    "application/vnd.openxmlformats-officedocument.spreadsheetml.table+xml",
  );
  const entry = create(sheet.root, "x:tablePart", { "r:id": workbook.file.relate(sheet.part, "table", part) });
  remove(sheet.framePart("autoFilter"));
  sheet.framePart("tableParts").appendChild(entry);
  sheet.framePart("conditionalFormatting").setAttribute("sqref", "C2:C3");
  for (const row of [2, 3]) sheet.editCell(row, 3).formula = "订单表[[#This Row],[数量 ]]*10";
  changeWorkbook(workbook, [{ op: "set", sheet: "报表", cell: "A1", value: "=SUM(订单表[金额])" }]);
  return new Workbook(workbook.save());
}

const set = (cell: string, value: Row[] | string | number): WorkbookOperation => ({
  op: "set",
  sheet: "订单",
  cell,
  value,
});

test.each<[string, WorkbookOperation[], string]>([
  ["are written below", [set("A4", [["3月", 2]]), set("A5", [["4月", 1, 12]])], "A1:C5"],
  ["come in cell by cell", [set("A4", "3月"), set("B4", 2), set("A5", "4月"), set("B5", 1), set("C5", 12)], "A1:C5"],
  [
    "are inserted",
    [
      {
        op: "insertRows",
        sheet: "订单",
        before: 4,
        rows: [
          ["3月", 2],
          ["4月", 1, 12],
        ],
      },
    ],
    "A1:C5",
  ],
])("a table that was made with Ctrl+T is extended by records that %s, but not by a total", (_, operations, area) => {
  const total: Row[] = [["合计", "=SUM(B2:B5)"]];
  const { workbook, lines } = change(withTable(), ...operations, set("A6", total));
  expect(column(workbook, "C", "订单")).toEqual(["金额", "30", "50", "20", "12", ""]);
  expect(["A", "B"].map((letter) => column(workbook, letter, "报表")[0])).toEqual(["112", "11"]);
  const table = workbook.file.xml("xl/tables/table1.xml");
  const filter = descendants(table, "x:autoFilter")[0];
  expect([table.documentElement, filter].map((element) => attribute(element, "ref"))).toEqual([area, area]);
  const rule = descendants(workbook.sheet("订单").root, "x:conditionalFormatting")[0];
  expect(attribute(rule, "sqref")).toBe("C2:C5");
  expect(lines.find((line) => line.includes("A6"))).toBe("写入 订单!A6:B6");
});

const BUDGET: Row[] = [
  ["日期", "说明", "金额"],
  ["2026-03-08", "纸张", 100],
  ["2026-03-10", "差旅", 200],
  ["合计", null, "=SUM(C2:C3)"],
];
const RENT: Row = ["2026-03-11", "租金", 300];
const write = (cell: string, ...value: Row[]): WorkbookOperation => ({ op: "set", sheet: "表", cell, value });

test("a record below a total is told also if it says that it was paid, as others do", () => {
  const rows = [BUDGET[0]!, ["2026-03-08", "未付", 100], ["合计", null, "=SUM(C2:C2)"]];
  expect(change(saved({ 表: rows }), write("A4", ["2026-03-11", "已付", 300])).lines[0]).toContain("第 3 行是合计");
});

test.each([null, "一共花了"])("a record below a total that is called %s is told, too", (name) => {
  const rows = [...BUDGET.slice(0, 3), [null, name, "=SUM(C2:C3)"]];
  expect(change(saved({ 表: rows }), write("A5", RENT)).lines[0]).toContain("改成 insertRows（before: 4）");
  const signed = [...rows, ["经手：李", "审核：王"]];
  expect(change(saved({ 表: signed }), write("A6", RENT)).lines[0]).toContain("改成 insertRows（before: 4）");
});

test("below the sum of a month that has no name, the next month begins", () => {
  const months = [1, 2].map((month) => [
    [`2026-0${month}-03`, "甲", 100],
    [`2026-0${month}-08`, "乙", 250],
    [null, null, `=SUM(C${month * 3 - 1}:C${month * 3})`],
  ]);
  const rows = [["日期", "客户", "金额"], ...months.flat()];
  expect(change(saved({ 表: rows }), write("A8", ["2026-03-01", "乙", 80])).lines).toEqual(["写入 表!A8:C8"]);
});

test.each<[string, WorkbookOperation, RegExp]>([
  [
    "below it",
    write("A5", RENT),
    /第 4 行是合计，写在它下面的不会计入。是漏记的记录，就把这一项改成 insertRows（before: 4）/,
  ],
  [
    "over it",
    write("A4", RENT, RENT),
    /第 4 行是合计，已被新写的记录盖掉。要计入，把这一项改成 insertRows（before: 4）/,
  ],
  ["for fuel", write("A5", ["2026-03-12", "加油", 300]), /第 4 行是合计/],
  ["in new rows", insert(5, RENT), /第 4 行是合计，新行在它下面，不会计入。是漏记的记录，就把 before 写成 4/],
])("a record that the total won't include is told: %s", (_, operation, line) => {
  expect(change(saved({ 表: BUDGET }), operation).lines[0]).toMatch(line);
});

test.each<[string, Row[], WorkbookOperation]>([
  ["a note", BUDGET, write("A5", ["制表人：张三", null, null])],
  ["what was paid", BUDGET, write("A5", ["2026-03-11", "已付", 100])],
  ["how many took part", BUDGET, write("A5", ["2026-03-11", "参会人数", 4])],
  ["a tax", BUDGET, write("A5", ["税额", null, "=C4*0.06"])],
  ["what isn't dated like a record", BUDGET, write("A5", ["上浮", "按合同", 13])],
  ["another formula", BUDGET, write("C4", ["=SUM(C2:C3)*1.06"])],
  ["a fee and the price with it", BUDGET, write("A5", ["2026-03-11", "运费", 20], [null, "总价", "=C4+C5"])],
  ["a rate", BUDGET, write("A5", ["2026-03-11", "报销率", 0.9])],
  ["something apart from the list", BUDGET, write("A6", RENT)],
  ["a day below amounts", BUDGET, write("A5", ["2026-03-12", "制表日期", "2026-03-12"])],
  ["a change of what stands there", [...BUDGET, RENT], write("A5", ["2026-03-12", "租金", 310])],
  ["a record with the total below it", BUDGET, write("A4", RENT, ["合计", null, "=SUM(C2:C4)"])],
  ["a total at the top", [BUDGET[0]!, ["合计", null, "=SUM(C3:C9)"], BUDGET[1]!], write("A4", RENT)],
  ["the next month", [...BUDGET.slice(0, 3), [null, "本月合计", "=SUM(C2:C3)"]], write("A5", RENT)],
])("at a total, this is no forgotten record: %s", (_, rows, operation) => {
  expect(change(saved({ 表: rows }), operation).lines[0]).not.toContain("是合计");
});

test.each<[string, Row, boolean]>([
  ["a payslip", ["赵敏", 8500, 600], true],
  ["a payslip without a bonus", ["赵敏", 8500], true],
  ["a fee", ["代发手续费", 50], false],
  ["a deposit", ["押金", 500], false],
  ["what was paid", ["已发", 8500, 600], false],
])("where half of a table is calculated, a record below its total is told: %s", (_, row, isTold) => {
  const person = (name: string, at: number): Row => [
    name,
    8000,
    500,
    `=B${at}*0.1`,
    `=B${at}*0.03`,
    `=B${at}+C${at}-D${at}-E${at}`,
  ];
  const rows: Row[] = [
    ["姓名", "基本工资", "奖金", "社保", "个税", "实发"],
    person("钱伟", 2),
    person("孙丽", 3),
    ["合计", null, null, null, null, "=SUM(F2:F3)"],
  ];
  expect(change(saved({ 表: rows }), write("A5", row)).lines[0]?.includes("是合计")).toBe(isTold);
});

const MARKS: Row[] = [
  ["姓名", "语文", "数学", "合计"],
  ["张三", 80, 90, "=B2+C2"],
  ["李四", 70, 60, "=B3+C3"],
  ["合计", "=SUM(B2:B3)", "=SUM(C2:C3)", "=SUM(D2:D3)"],
];

test.each<[string, Row[], string, string]>([
  ["a share has none", [["及格率", 0.95, 0.9, null]], "", ""],
  ["nor has an average, with a note below it", [["平均分", 75, 75], ["制表：王芳"]], "", ""],
  ["a record has them, and is told", [["王五", 88, 92, null]], "180", "把 before 写成 4 重做"],
  [
    "so does a next part with its own total",
    [
      ["王五", 88, 92, null],
      ["合计", 88, 92, "=SUM(D5:D5)"],
    ],
    "180",
    "",
  ],
])("below a total, formulas are for records: %s", (_, rows, sum, note) => {
  const { lines, workbook } = change(saved({ 表: MARKS }), insert(5, ...rows));
  expect(column(workbook, "D")[4]).toBe(sum);
  expect(lines[0]?.includes("是合计")).toBe(note !== "");
  expect(lines[0]).toContain(note);
  const { lines: written } = change(saved({ 表: MARKS }), write("A5", ...rows));
  expect(written[0]?.includes("重做")).toBe(sum !== "");
});

test("the price with a tax includes a fee that is inserted between them", () => {
  const rows: Row[] = [...BUDGET, ["税额", null, 18], ["总价", null, "=SUM(C4:C5)"]];
  const { workbook } = change(saved({ 表: rows }), insert(6, ["运费", null, 20]));
  expect(column(workbook, "C").slice(3)).toEqual(["300", "18", "20", "338"]);
});

test("a price that begins with a total isn't said to miss a record above that", () => {
  const rows: Row[] = [...BUDGET, ["税额", null, 18], ["总价", null, "=SUM(C4:C5)"]];
  const { workbook, lines } = change(saved({ 表: rows }), insert(4, RENT));
  expect(column(workbook, "C").at(-1)).toBe("618");
  expect(lines[0]).not.toContain("不含新行");
});

test("the records of a table get their formulas also if another one with a total stands above it", () => {
  const bills: Row[] = [
    ["单号", "已付", "数量", "小计", "状态"],
    ["A1", 100, 2, "=B7*C7", "已付"],
    ["A2", 60, 3, "=B8*C8", "未付"],
  ];
  const { lines } = change(saved({ 表: [...BUDGET, [], ...bills] }), insert(9, ["A3", 70, 4, null, "已付"]));
  expect(lines[0]).toContain("D 列的公式照上下行填好");
});

test("a record above a note is in the sums of the table", () => {
  const { lines } = change(
    saved({ 表: [...BUDGET.slice(0, 3), ["备注：不含税"]], 总: [["金额", "=SUM(表!C2:C3)"]] }),
    insert(4, RENT),
  );
  expect(lines[0]).toContain("总!B1 已延长到新行");
});

test("a list of one column keeps entries that look like notes", () => {
  const guests: Row[] = [["来宾"], ["单位：华为"], ["单位：中兴"]];
  const { workbook } = change(saved({ 表: guests }), { op: "tidy", from: "表", name: "整理" });
  expect(column(workbook, "A", "整理")).toEqual(guests.flat());
});

test("records are written also below a first row of blanks", () => {
  const rows: Row[] = [[" "], ["甲", 1]];
  expect(change(saved({ 表: rows }), write("A3", ["乙", 2])).lines).toEqual(["写入 表!A3:B3"]);
});

test.each([
  ["above", 4, "合计已经包含新行"],
  ["below", 5, "第 4 行是合计，新行在它下面"],
])("a record %s the total of a small table is noticed, though a wider one follows", (_, before, told) => {
  const small: Row[] = [
    ["项目", "金额"],
    ["房租", 10],
    ["水电", 20],
    ["合计", "=SUM(B2:B3)"],
  ];
  const wide: Row[] = [
    ["日期", "客户", "品名", "数量", "单价", "金额"],
    ["2026-11-01", "甲", "笔", 1, 2, 2],
    ["2026-11-02", "乙", "本", 1, 3, 3],
  ];
  expect(change(saved({ 表: [...small, [], ...wide] }), insert(before, ["杂费", 5])).lines[0]).toContain(told);
});

test.each([
  [10, true],
  ["=SUM(B2:B2)", false],
])("a record was added above the total %s, which stays as it is: %s", (total, isTold) => {
  const rows = [
    ["品名", "金额"],
    ["笔", 10],
    ["合计", total],
  ];
  const { lines } = change(saved({ 表: rows }), insert(3, ["尺", 5]));
  expect(lines[0]!.includes("第 4 行的合计是手填的数，没有加上新行")).toBe(isTold);
});
