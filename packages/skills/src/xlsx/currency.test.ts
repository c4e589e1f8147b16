import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { expectWhole } from "../shared/test-office-file.ts";
import { blankWorkbook } from "./blank.ts";
import { currencyOf } from "./currency.ts";
import { changeWorkbook, type WorkbookOperation } from "./edit.ts";
import { readWorkbook } from "./read.ts";

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "currency-"));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

function make(...operations: WorkbookOperation[]) {
  const workbook = new Workbook(blankWorkbook());
  const lines = changeWorkbook(workbook, operations);
  const saved = workbook.save();
  expectWhole(saved);
  return { lines, workbook: new Workbook(saved) };
}

/** A sheet with these lines of a file. */
function imported(name: string, ...lines: string[]): WorkbookOperation {
  const csv = join(folder, `${name}.csv`);
  writeFileSync(csv, lines.join("\n"));
  return { op: "addSheet", name, csv };
}

const sum = (from: string): WorkbookOperation => ({
  op: "summary",
  from,
  name: "汇总",
  by: ["客户"],
  values: [{ column: "金额", calc: "sum" }],
});

test.each([
  ['_ "¥"* #,##0.00_ ;_ "¥"* -#,##0.00_ ', "人民币"],
  ['0.00"万元"', "人民币"],
  ["[$¥-411]#,##0", "日元"],
  ["#,##0.00 [$€-407]", "€"],
  ["[$USD] #,##0.00", "$"],
  ['#,##0"美元"', "$"],
  ["[$HK$-C04]#,##0.00", "HK$"],
  ["[$-F800]dddd, mmmm dd, yyyy", undefined],
  ['#,##0 "PCS"', undefined],
])("the format %s shows the currency %s", (format, currency) => {
  expect(currencyOf(format)).toBe(currency);
});

test("amounts in a file keep their currencies, and whoever reads or sums them up learns of them", async () => {
  const amounts = ['甲,"¥4,280.00"', "乙,€620", '丙,"-$1,500.00"', "丁,$20", "戊,£30", '己,"HK$1,200.00"'];
  const file = imported("订单", "客户,金额", ...amounts);
  const { lines, workbook } = make(file, { op: "tidy", from: "订单", name: "整理" }, sum("整理"));
  expect(await readWorkbook(workbook, "a.xlsx", { sheet: "订单" })).toContain(
    "B3 是 €；B4:B5 是 $；B6 是 £；B7 是 HK$",
  );
  expect(workbook.text(workbook.sheet("订单").cell(4, 2))).toBe("-1500");
  for (const line of lines.slice(1, 3))
    expect(line).toContain("“金额”里有几种货币（人民币、€、$、£、HK$），不能直接相加");
});

test("sums of dollars are dollars, and those below yuan are told", async () => {
  const abroad = imported("国外", "客户,金额", "甲,$20", "乙,30");
  const { lines, workbook } = make(abroad, sum("国外"));
  expect(lines.join()).not.toContain("注意");
  expect(await readWorkbook(workbook, "a.xlsx", { sheet: "汇总" })).toContain("B2:B4 是 $");
  expect(make(imported("国内", "客户,金额", "丙,199", "丁,¥20"), sum("国内")).lines.join()).not.toContain("注意");
  const stack: WorkbookOperation = { op: "stack", name: "全部", sheets: ["国内", "国外"] };
  expect(make(imported("国内", "客户,金额", "丙,199"), abroad, stack).lines[2]).toContain("（没标明的、$）");
});

test("texts with different signs aren't made numbers that seem to be the same", () => {
  const rows = (...amounts: string[]) => [["客户", "金额"], ...amounts.map((amount) => ["甲", amount])];
  const tidied = (...amounts: string[]) =>
    make({ op: "addSheet", name: "表", rows: rows(...amounts) }, { op: "tidy", from: "表", name: "整理" });
  expect(tidied("$20", "¥199").lines[1]).toContain("“金额”的单位不一样（美元、元），不能相加");
  const { lines, workbook } = tidied("¥20", "199元");
  expect(lines[1]).not.toContain("不能相加");
  expect(workbook.value(workbook.sheet("整理").cell(2, 2))).toBe(20);
});

test.each([
  ["as in German", "Teil;Zahl;Preis;IP", "a;1.200;12,50;192.168.100.200", [1200, 12.5, "192.168.100.200"]],
  ["with the sign behind", "Teil;Zahl;Preis", "a;0,5;1.234,00 €", [0.5, 1234]],
  ["as in German, also of pounds", "Teil;Zahl;Preis;HK", "a;0,50;1.250 £;HK$1.250", [0.5, 1250, 1250]],
  ["without such amounts", "Teil;Zahl;Preis", "a;1.200;12.5", [1.2, 12.5]],
  ["between commas", "Teil,Zahl,Preis", 'a,1.200,"12,50"', [1.2, "12,50"]],
])("numbers in a file are read %s", (_, names, line, values) => {
  const { workbook } = make(imported("表", names, line));
  const sheet = workbook.sheet("表");
  expect(values.map((_value, at) => workbook.value(sheet.cell(2, at + 2)))).toEqual(values);
});

test("a written sum of several currencies is told, but not one of the same", () => {
  const file = imported("报价", "品名,单价,金额", "轴承,€5,€50", "电机,€9,€90", "减速器,$7,$70");
  const total = (value: string): WorkbookOperation => ({
    op: "set",
    sheet: "报价",
    cell: "A5",
    value: [["合计", null, value]],
  });
  const again: WorkbookOperation = {
    op: "set",
    sheet: "报价",
    cell: "C2",
    value: [["=B2*10"], ["=B3*10"], ["=B4*10"]],
  };
  expect(make(file, again, total("=SUM(C2:C4)")).lines.join()).toContain("=SUM(C2:C4) 把几种货币（€、$）直接相加了");
  expect(make(file, again, total("=SUM(C2:C3)+SUM(C4:C4)*0.9")).lines.join()).not.toContain("几种货币");
});

test("an amount with another currency's sign is to get its format, too", () => {
  const file = imported("报价", "品名,单价", "轴承,$5", "电机,$9");
  const price: WorkbookOperation = { op: "set", sheet: "报价", cell: "B3", value: "€8" };
  expect(make(file, price).lines.join()).toContain("写成 JSON 数字，货币符号用 format 的 numberFormat 设");
});
