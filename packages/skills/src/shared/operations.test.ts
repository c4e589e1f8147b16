import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { workbookOperation } from "../xlsx/edit.ts";
import { readOperations } from "./operations.ts";

const folder = mkdtempSync(join(tmpdir(), "operations-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

// The agent has nothing but this line to put its operation right.
test.each([
  [
    { op: "format", sheet: "表", range: "A1", numberFormat: "保留两位小数" },
    'numberFormat：应为格式代码，如 "#,##0.00"、"0.0%"、"yyyy-mm-dd"',
  ],
  [{ op: "format", sheet: "表", range: "A1", fill: "yellow" }, 'fill：应为六位颜色，如 "FFF2CC"；去掉底色写 "none"'],
  [{ op: "format", sheet: "表", range: "A1", border: "thick" }, "border：可用的有 all、bottom、none"],
  [{ op: "insertRows", sheet: "表", before: 0 }, "before：从 1 开始"],
  [{ op: "insertRows", sheet: "表", before: 1, rows: [] }, "rows：不能为空"],
  [{ op: "set", sheet: "表", cell: "A1", value: ["2026-12-29", ""] }, "value：应为二维数组，只有一行也写成 [[…]]"],
])("the message for the wrong operation %o says what is right", (operation, words) => {
  const file = join(folder, "操作.json");
  writeFileSync(file, JSON.stringify(operation));
  expect(() => readOperations(file, workbookOperation)).toThrow(`第 1 个操作的 ${words}。什么都没有改动。`);
});

test("a list that came as a text is a list, and a wide ＝ begins a formula", () => {
  const file = join(folder, "操作.json");
  const set = (value: unknown) => ({ op: "set", sheet: "表", cell: "A1", value });
  const values = ['[["甲", 5]]', '["甲"]', "[[116.4,39.9]]", "＝A2*2", "＝＝ 完 ＝＝"];
  writeFileSync(file, JSON.stringify(values.map(set)));
  const given = readOperations(file, workbookOperation).map((operation) => "value" in operation && operation.value);
  expect(given).toEqual([[["甲", 5]], '["甲"]', "[[116.4,39.9]]", "=A2*2", "＝＝ 完 ＝＝"]);
});
