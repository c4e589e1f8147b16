import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { changeAreas, moveRows, renameInFormula } from "@velmora/documents/workbook/formula-text.ts";
import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { create, descendants, type Name } from "@velmora/documents/xml.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { expectWhole } from "../shared/test-office-file.ts";
import { blankWorkbook } from "./blank.ts";
import { changeWorkbook, type WorkbookOperation } from "./edit.ts";
import { requireRows } from "./structure.ts";

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "xlsx-"));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

function change(before: Workbook, ...operations: WorkbookOperation[]) {
  const lines = changeWorkbook(before, operations);
  const bytes = before.save();
  expectWhole(bytes);
  return { lines, workbook: new Workbook(bytes) };
}

function grid(workbook: Workbook, name: string): string[][] {
  const sheet = workbook.sheet(name);
  const { bottom, right } = sheet.used!;
  return Array.from({ length: bottom }, (_, row) =>
    Array.from({ length: right }, (_, column) => workbook.text(sheet.cell(row + 1, column + 1))),
  );
}

const SALES: WorkbookOperation[] = [
  {
    op: "addSheet",
    name: "明细",
    rows: [
      ["地区", "金额"],
      ["华东", 1],
      ["华南", 2],
      ["合计", "=SUM(B2:B3)"],
    ],
    total: true,
  },
  {
    op: "addSheet",
    name: "汇总",
    rows: [
      ["全部", "一半"],
      ["=明细!B4", "=SUM('明细'!B:B)/4&\"明细!B4\""],
    ],
  },
  { op: "chart", from: "明细", type: "pie", labels: "地区", values: ["金额"] },
];

/** A report with a defined name, a merged cell and a conditional format. */
function report(): Workbook {
  const { workbook } = change(new Workbook(blankWorkbook()), ...SALES);
  const { root } = workbook;
  descendants(root, "x:definedNames")[0]!.appendChild(create(root, "x:definedName", { name: "总额" }, "明细!$B$4"));
  const sheet = workbook.sheet("明细");
  sheet.framePart("mergeCells").appendChild(create(root, "x:mergeCell", { ref: "A4:A5" }));
  const rule = sheet.framePart("conditionalFormatting");
  rule.setAttribute("sqref", "B2:B3 B4");
  rule.appendChild(
    create(root, "x:cfRule", { type: "expression", priority: 1 }, create(root, "x:formula", {}, "B4>5")),
  );
  return workbook;
}

const texts = (workbook: Workbook, name: Name, part?: string) =>
  descendants(part ? workbook.file.xml(part) : workbook.root, name).map((node) => node.textContent);

test("a title put above a table leaves the column names in view and at the head of each printed page", () => {
  const title: WorkbookOperation = { op: "insertRows", sheet: "明细", before: 1, rows: [["2026 年销售"]] };
  const heads = (workbook: Workbook) => ({
    frozen: descendants(workbook.sheet("明细").root, "x:pane").map((pane) => pane.getAttribute("ySplit")),
    printed: texts(workbook, "x:definedName").filter((area) => area?.startsWith("'明细'!$") && !area.includes(":$B")),
  });
  const made = change(new Workbook(blankWorkbook()), SALES[0]!, title).workbook;
  const expected = { frozen: ["2"], printed: ["'明细'!$2:$2"] };
  expect(heads(made)).toEqual(expected);
  const stored = change(new Workbook(blankWorkbook()), SALES[0]!).workbook;
  expect(heads(change(stored, title).workbook)).toEqual(expected);
  // New records below the names freeze no more rows.
  const grown = change(made, { op: "insertRows", sheet: "明细", before: 3, rows: [["华北", 4]] }).workbook;
  expect(heads(grown)).toEqual(expected);
});

test("if rows are inserted, all references to cells below are adjusted", () => {
  const { workbook, lines } = change(report(), { op: "insertRows", sheet: "明细", before: 4, rows: [["华北", 4]] });
  expect(lines[0]).toBe("在 明细 第 4 行前插入 1 行，合计已经包含新行。引用整列数据的 图表 已延长到新行");
  expect(texts(workbook, "c:f", "xl/charts/chart1.xml")).toContain("'明细'!$B$2:$B$4");
  expect(grid(workbook, "明细").slice(3)).toEqual([
    ["华北", "4"],
    ["合计", "7"],
  ]);
  expect(grid(workbook, "汇总")[1]).toEqual(["7", "3.5明细!B4"]);
  expect(workbook.sheet("汇总").cell(2, 1)!.formula).toBe("明细!B5");
  const sheet = workbook.sheet("明细");
  expect(sheet.mergedAreas()).toEqual(["A5:A6"]);
  expect(descendants(sheet.root, "x:conditionalFormatting")[0]!.getAttribute("sqref")).toBe("B2:B4 B5");
  expect(texts(workbook, "x:definedName")).toContain("明细!$B$5");
  expect(texts(workbook, "xdr:row", "xl/drawings/drawing1.xml")).toEqual(["6"]);
  expect(workbook.styles.numberFormat(sheet.cell(4, 2)?.style)).toBe("#,##0");
});

test("a new row gets the formulas that its columns have in all other rows", () => {
  const rows = [
    ["品名", "数量", "单价", "金额"],
    ["桌", 2, 10, "=B2*C2"],
    ["椅", 3, 10, "=B3*C3"],
    ["合计", null, null, "=SUM(D2:D3)"],
  ];
  const sheet: WorkbookOperation = { op: "addSheet", name: "报价", rows, total: true };
  const { workbook, lines } = change(
    new Workbook(blankWorkbook()),
    sheet,
    {
      op: "insertRows",
      sheet: "报价",
      before: 4,
      rows: [
        ["柜", 4, 10],
        ["运费", null, null, 5],
      ],
    },
    { op: "insertRows", sheet: "报价", before: 2, rows: [["灯", 1, 10]] },
  );
  expect(lines[1]).toContain("D 列的公式照上下行填好");
  expect(lines[2]).toContain("合计已经包含新行");
  expect(grid(workbook, "报价").map((row) => row[3])).toEqual(["金额", "10", "20", "30", "40", "5", "105"]);
});

test("values outside of the printed area are reported", () => {
  const workbook = report();
  const name = create(workbook.root, "x:definedName", { name: "_xlnm.Print_Area", localSheetId: 0 }, "明细!$A$1:$B$4");
  descendants(workbook.root, "x:definedNames")[0]!.appendChild(name);
  const { lines } = change(
    workbook,
    { op: "set", sheet: "明细", cell: "A3", value: "华南" },
    { op: "set", sheet: "明细", cell: "A6", value: "备注" },
    { op: "set", sheet: "汇总", cell: "A9", value: "备注" },
  );
  expect(lines.map((line) => line.includes("只打印 A1:B4"))).toEqual([false, true, false]);
});

test("a chart keeps the values that its cells have", () => {
  const before = report();
  // LibreOffice also names the rows that aren't hidden.
  before.sheet("明细").editRow(2).attributes.hidden = "false";
  const { workbook } = change(before, { op: "set", sheet: "明细", cell: "B3", value: "=B2*7" });
  expect(texts(workbook, "c:v", "xl/charts/chart1.xml")).toEqual(["金额", "华东", "华南", "1", "7"]);
});

test("formulas, names and charts refer to a renamed sheet by its new name", () => {
  const { workbook } = change(report(), { op: "renameSheet", sheet: "明细", name: "1月 明细" });
  expect(workbook.sheet("汇总").cell(2, 1)!.formula).toBe("'1月 明细'!B4");
  expect(grid(workbook, "汇总")[1]).toEqual(["3", "1.5明细!B4"]);
  expect(texts(workbook, "x:definedName")).toContain("'1月 明细'!$B$4");
  expect(texts(workbook, "c:f", "xl/charts/chart1.xml")).toContain("'1月 明细'!$B$2:$B$3");
  expect(() => change(report(), { op: "renameSheet", sheet: "明细", name: "汇总" })).toThrow("已有工作表“汇总”");
});

test("a sheet that others refer to is only deleted if their results are kept, and the last visible one can't be deleted", () => {
  expect(() => change(report(), { op: "deleteSheet", sheet: "明细" })).toThrow(
    "“明细”还被引用：2 个公式（汇总!A2、汇总!B2）。加 keepResults: true",
  );
  const { workbook } = change(report(), { op: "deleteSheet", sheet: "明细", keepResults: true });
  expect(workbook.sheets.map(({ name }) => name)).toEqual(["汇总"]);
  expect([grid(workbook, "汇总")[1], workbook.sheet("汇总").hasFormulas]).toEqual([["3", "1.5明细!B4"], false]);
  expect(texts(workbook, "x:definedName")).toEqual(["'汇总'!$1:$1"]);
  expect(workbook.file.list(/chart|drawing/)).toEqual([]);

  const whole = report();
  // Python also writes what goes without saying.
  whole.entry(whole.sheet("汇总")).setAttribute("state", "visible");
  const hidden = change(whole, { op: "hideSheet", sheet: "明细" }).workbook;
  expect([hidden.isHidden(hidden.sheet("明细")), texts(hidden, "x:definedName").length]).toEqual([true, 3]);
  expect(descendants(hidden.root, "x:workbookView")[0]!.getAttribute("activeTab")).toBe("1");
  expect(() => change(hidden, { op: "deleteSheet", sheet: "汇总" })).toThrow("至少要留一张看得见的工作表");
});

test("a month that is written over the column with the total is reported to whoever refers to the total", () => {
  const table = [
    ["科目", "1月", "合计"],
    ["房租", 5, "=SUM(B2:B2)"],
  ];
  const { workbook } = change(
    new Workbook(blankWorkbook()),
    { op: "addSheet", name: "费用", rows: table },
    { op: "addSheet", name: "月报", rows: [["=费用!C2", "=费用!B2"]] },
  );
  const value = [
    ["2月", "合计"],
    [7, "=SUM(B2:C2)"],
  ];
  const { lines } = change(workbook, { op: "set", sheet: "费用", cell: "C1", value });
  expect(lines[0]).toContain("C 列的内容移到了别的列，月报!A1 还引用着原来的位置");
});

test("if a sheet for a new month is added, formulas that sum up the other months are reported", () => {
  const months = ["1月", "2月"].map((name): WorkbookOperation => ({ op: "addSheet", name, rows: [["金额"], [5]] }));
  const rows = [["=SUM('1月:2月'!A2)", "=SUM('1月'!A2,'2月'!A2)"]];
  const { workbook } = change(new Workbook(blankWorkbook()), ...months, { op: "addSheet", name: "全年", rows });
  const add = (name: string): WorkbookOperation => ({ op: "addSheet", name, rows: [["金额"], [5]] });
  const { lines } = change(workbook, add("3月"), add("说明"));
  expect(lines).toEqual([
    "新建工作表“3月”：1 行数据。注意：全年!A1 跨表汇总，不含这张新表，要在公式里加上它",
    "新建工作表“说明”：1 行数据",
  ]);
});

test("formulas that take the same cells from several sheets are reported if new rows move some of them", () => {
  const months = ["1月", "2月", "3月"].map(
    (name): WorkbookOperation => ({ op: "addSheet", name, rows: [["金额"], [5], [6], ["=SUM(A2:A3)"]] }),
  );
  const rows = [["=SUM('1月:3月'!A2)", "=SUM('1月:3月'!A4)", "=SUM('1月:3月'!A2:A3)", "=SUM('1月:2月'!A4)"]];
  const { workbook } = change(new Workbook(blankWorkbook()), ...months, { op: "addSheet", name: "全年", rows });
  const { lines } = change(workbook, { op: "insertRows", sheet: "3月", before: 4, rows: [[7]] });
  expect(lines[0]).toContain("注意：全年!B1、全年!C1 取几张表同一位置的格子");
});

test("tables of several files are joined below each other or beside each other", () => {
  const file = (name: string, text: string) => {
    writeFileSync(join(folder, name), text);
    return join(folder, name);
  };
  const open = (name: string) => {
    const workbook = new Workbook(blankWorkbook());
    changeWorkbook(workbook, [{ op: "addSheet", name: "数据", csv: name }]);
    return workbook;
  };
  // As a folder lists them.
  const files = [
    // A web page with the extension of a workbook.
    file("10月.xls", "<table><tr><th>金额<th>单号<th>备注</tr><tr><td>20<td>002<td>急&#20214;</tr></table>"),
    file("1月.csv", "单号,日期,金额\n001,2026-01-05,10\n合计,,10\n"),
  ];
  const customers = file("客户.csv", "订单号,地区,等级\n002,华东,A\n002,华南,B\n");
  const workbook = new Workbook(blankWorkbook());
  const results = [
    ["项目", "金额"],
    ["全年", "=SUM(收支!A:A)"],
  ];
  const lines = changeWorkbook(
    workbook,
    [
      { op: "addSheet", name: "结果", rows: results },
      { op: "stack", name: "全年", files, source: "月份" },
      { op: "addSheet", name: "收支", rows: [[2000.5]] },
      { op: "join", sheet: "全年", file: customers, on: "单号=订单号", columns: ["地区"] },
    ],
    open,
  );
  // Results that stand first are dressed once their data is there.
  expect(workbook.styles.numberFormat(workbook.sheet("结果").cell(2, 2)?.style)).toBe("#,##0.00");
  expect(grid(workbook, "全年")).toEqual([
    ["月份", "单号", "日期", "金额", "备注", "地区"],
    ["1月", "001", "2026-01-05", "10", "", ""],
    ["10月", "002", "", "20", "急件", "华东"],
  ]);
  expect(lines.join("\n")).toContain("合并了 2 行（1月 1 行，10月 1 行）。注意：1月 没有“备注”列");
  expect(lines.join("\n")).toContain("1 行没对上，那里空着，如 001。注意：对方有 1 个重复的“订单号”，取第一条，如 002");
});

test("results that stand before stacked sheets include what these calculate", () => {
  const workbook = new Workbook(blankWorkbook());
  const month = (name: string) => ({
    op: "addSheet" as const,
    name,
    rows: [
      ["姓名", "提成"],
      ["甲", "=5*2"],
    ],
  });
  changeWorkbook(workbook, [month("1月"), month("2月")]);
  changeWorkbook(workbook, [
    {
      op: "addSheet",
      name: "结果",
      rows: [
        ["项目", "提成"],
        ["全年", "=SUM(全年!B2:B3)"],
      ],
    },
    { op: "stack", name: "全年", sheets: ["1月", "2月"] },
  ]);
  expect(grid(workbook, "结果")[1]).toEqual(["全年", "20"]);
});

test("a table with merged cells keeps their values when it is joined to others, and isn't added twice", () => {
  const rows = [
    ["部门", "姓名"],
    ["生产部", "王伟"],
    [null, "李芳"],
  ];
  const workbook = new Workbook(blankWorkbook());
  changeWorkbook(workbook, [{ op: "addSheet", name: "一组", rows }]);
  const merged = workbook.sheet("一组").framePart("mergeCells");
  merged.appendChild(create(workbook.root, "x:mergeCell", { ref: "A2:A3" }));
  changeWorkbook(workbook, [{ op: "stack", name: "全部", sheets: ["一组", "一组"] }]);
  expect(grid(workbook, "全部")).toEqual([
    ["部门", "姓名"],
    ["生产部", "王伟"],
    ["生产部", "李芳"],
  ]);
  // A result stands before the data of a new workbook.
  expect(workbook.sheets.map(({ name }) => name)).toEqual(["全部", "一组"]);
});

test.each([
  ["SUM(A1:A9)+$A$5+B:B+4:6", "SUM(A1:A11)+$A$7+B:B+4:8"],
  ['明细!A5+汇总!A5+"A5"&表1[A5]+LOG10(A4)+[1]明细!A5', '明细!A7+汇总!A5+"A5"&表1[A5]+LOG10(A4)+[1]明细!A5'],
])("the formula %s becomes %s if two rows are inserted before the fifth", (formula, moved) => {
  expect(changeAreas(formula, "明细", "明细", (area) => moveRows(area, 5, 2))).toBe(moved);
});

test("if a sheet is renamed, formulas only change for this sheet", () => {
  expect(renameInFormula("'明细'!A1+明细2!A1+SUM(明细:汇总!B1)&\"明细!\"+[1]明细!A1", "明细", "新")).toBe(
    "'新'!A1+明细2!A1+SUM('新:汇总'!B1)&\"明细!\"+[1]明细!A1",
  );
});

test("a sheet with more rows than Excel has isn't written", () => {
  const workbook = new Workbook(blankWorkbook());
  changeWorkbook(workbook, [
    { op: "addSheet", name: "表", rows: [["甲"], [1]] },
    { op: "set", sheet: "表", cell: "A1048576", value: 5 },
  ]);
  requireRows(workbook);
  changeWorkbook(workbook, [{ op: "insertRows", sheet: "表", before: 2, count: 1 }]);
  expect(() => requireRows(workbook)).toThrow("“表”有 1048577 行");
});
