import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { descendants, NAMESPACES } from "@velmora/documents/xml.ts";
import { expect, test } from "vitest";
import { expectWhole } from "../shared/test-office-file.ts";
import { blankWorkbook } from "./blank.ts";
import { changeWorkbook } from "./edit.ts";
import { readWorkbook } from "./read.ts";

/** Two sheets: "明细" with data, and "透视" with a pivot table of it in A3:B5. */
function withPivot(): Workbook {
  const workbook = new Workbook(blankWorkbook());
  const rows = [
    ["部门", "金额"],
    ["销售", 1],
    ["研发", 2],
  ];
  const [data, pivot] = [rows, [[], [], ...rows]];
  changeWorkbook(workbook, [
    { op: "addSheet", name: "明细", rows: data },
    { op: "addSheet", name: "透视", rows: pivot },
  ]);
  const add = (folder: string, name: string, content: string) =>
    workbook.file.add(
      `xl/${folder}/${name}`,
      "xml",
      content.replace(" ", ` xmlns="${NAMESPACES.x}" `),
      `application/vnd.openxmlformats-officedocument.spreadsheetml.${name}+xml`,
    );
  const source = '<cacheSource type="worksheet"><worksheetSource ref="A1:B3" sheet="明细"/></cacheSource>';
  const cache = add(
    "pivotCache",
    "pivotCacheDefinition",
    `<pivotCacheDefinition recordCount="2">${source}</pivotCacheDefinition>`,
  );
  const table = add(
    "pivotTables",
    "pivotTable",
    '<pivotTableDefinition name="透视表1"><location ref="A3:B5"/></pivotTableDefinition>',
  );
  workbook.file.relate(table, "pivotCacheDefinition", cache);
  workbook.file.relate(workbook.sheet("透视").part, "pivotTable", table);
  return workbook;
}

const sourceOf = (workbook: Workbook) => {
  const cache = workbook.file.xml("xl/pivotCache/pivotCacheDefinition1.xml");
  const source = descendants(cache, "x:worksheetSource")[0]!;
  return [
    source.getAttribute("sheet"),
    source.getAttribute("ref"),
    cache.documentElement!.getAttribute("refreshOnLoad"),
  ];
};

test("a pivot table includes new records as soon as Excel opens the file, and is reported as out of date until then", async () => {
  const workbook = withPivot();
  expect(changeWorkbook(workbook, [{ op: "set", sheet: "明细", cell: "D9", value: "备注" }])).toHaveLength(1);
  expect(sourceOf(workbook)).toEqual(["明细", "A1:B3", null]);
  const lines = changeWorkbook(workbook, [
    { op: "insertRows", sheet: "明细", before: 4, rows: [["市场", 3]] },
    { op: "renameSheet", sheet: "明细", name: "流水" },
    { op: "insertRows", sheet: "透视", before: 1 },
  ]);
  expect(lines[0]).toContain("透视表“透视表1” 已延长到新行");
  expect(lines.at(-1)).toContain("透视表“透视表1”（透视!A4:B6）的数据变了");
  const bytes = workbook.save();
  expectWhole(bytes);
  const saved = new Workbook(bytes);
  expect(sourceOf(saved)).toEqual(["流水", "A1:B4", "1"]);
  expect(await readWorkbook(saved, "表.xlsx", {})).toContain("A4:B6 是透视表“透视表1”，在 Excel 里打开时刷新");
});

test("a title above the data doesn't become a part of it", () => {
  const workbook = withPivot();
  const [line] = changeWorkbook(workbook, [{ op: "insertRows", sheet: "明细", before: 1, rows: [["2026 年"]] }]);
  expect([line, ...sourceOf(workbook)]).toEqual(["在 明细 第 1 行前插入 1 行", "明细", "A2:B4", null]);
});

test("cells of a pivot table can't be changed, and its data is only deleted if it keeps its results", () => {
  const workbook = withPivot();
  for (const operation of [
    { op: "set", sheet: "透视", cell: "B4", value: 5 },
    { op: "insertRows", sheet: "透视", before: 4 },
  ] as const)
    expect(() => changeWorkbook(workbook, [operation])).toThrow("透视!A3:B5 是透视表“透视表1”");
  changeWorkbook(workbook, [{ op: "set", sheet: "明细", cell: "B2", value: 5 }]);
  expect(sourceOf(workbook).at(-1)).toBe("1");
  expect(() => changeWorkbook(workbook, [{ op: "deleteSheet", sheet: "明细" }])).toThrow("还被引用：透视表“透视表1”");
  changeWorkbook(workbook, [{ op: "deleteSheet", sheet: "明细", keepResults: true }]);
  expect(sourceOf(workbook).at(-1)).toBeNull();
});
