// Updates the presentation of the last quarter with new figures.
import { type Deck, openDeck } from "@velmora/documents/slides/deck.ts";
import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import {
  attribute,
  child,
  create,
  descendants,
  type Element,
  insert,
  insertAfter,
  NAMESPACES,
  parseXml,
  remove,
  setAttribute,
} from "@velmora/documents/xml.ts";
import { expect, test } from "vitest";
import { expectWhole } from "../shared/test-office-file.ts";
import { changeDeck, type DeckOperation } from "./edit.ts";
import { makeDeck } from "./new.ts";
import { readDeck } from "./read.ts";

async function open(content: string): Promise<Deck> {
  return openDeck((await makeDeck(`# 汇报\n\n---\n# 数字\n\n${content}`, "-")).bytes);
}

function change(deck: Deck, ...operations: DeckOperation[]) {
  const lines = changeDeck(deck, operations);
  const saved = deck.file.save();
  expectWhole(saved);
  const changed = openDeck(saved);
  return { lines, text: readDeck(changed, "a.pptx"), file: changed.file };
}

const CHART = "```chart 柱状图\n季度,2024,2025\n一季度,820,910\n二季度,900,1050\n```";
const place = { slide: 2, shape: 2 };

test.each([
  [
    "the same places",
    [
      ["季度", "2025", "2026"],
      ["一季度", 910, "1,200"],
      ["二季度", 1050, 990],
    ],
  ],
  [
    "more rows and columns",
    [
      ["季度", "2024", "2025", "2026"],
      ["一季度", 1, 2, 3],
      ["二季度", 4, 5, 6],
      ["三季度", 7, 8, null],
    ],
  ],
  [
    "fewer of both",
    [
      ["季度", "2026"],
      ["一季度", 5],
    ],
  ],
])("a chart and its workbook get new figures in %s", async (_, data) => {
  const { text, file } = change(await open(CHART), { op: "chart", ...place, data });
  const [names = [], ...rows] = data;
  for (const [index, name] of names.slice(1).entries()) {
    const points = rows.flatMap((row) =>
      row[index + 1] === null ? [] : [`${row[0]} ${String(row[index + 1]).replace(",", "")}`],
    );
    expect(text).toContain(`${name}（${points.join("，")}`);
  }
  expect(text.match(/图表：.*/)![0].split("；")).toHaveLength(names.length - 1);

  const [part] = file.list(/^ppt\/embeddings\/.*\.xlsx$/);
  const workbook = new Workbook(file.bytes(part!));
  const sheet = workbook.sheets[0]!;
  expect(sheet.used).toEqual({ top: 1, left: 1, bottom: data.length, right: names.length });
  expect(workbook.text(sheet.cell(2, 2))).toBe(String(rows[0]![1]).replace(",", ""));
  // The chart refers to exactly these cells.
  const formulas = descendants(file.xml(file.list(/charts\/chart\d+\.xml$/)[0]!), "c:f").map(
    (entry) => entry.textContent,
  );
  expect(formulas).toContain(data.length > 2 ? `'Sheet1'!$B$2:$B$${data.length}` : "'Sheet1'!$B$2");
});

test.each([
  ["show their decimals in a chart that had none", [8, 7], [8.25, 10.5], ["#,##0.00"]],
  ["are rounded as the old ones were", [8.4, 7.2], [8.25, 10.5], ["#,##0"]],
  ["leave the amounts beside them whole", [8, 0.4], [9, 0.125], ["#,##0"]],
  ["may be missing", [8, 7], [], ["#,##0"]],
])("new figures %s", async (_, [old, rate], [first, second], formats) => {
  const deck = await open(`\`\`\`chart 柱状图\n季度,金额,增长率\n一季度,${old},${rate}\n\`\`\``);
  const [chart] = deck.file.list(/charts\/chart\d+\.xml$/);
  const labels = () => descendants(deck.file.xml(chart!), "c:dLbls").flatMap((one) => descendants(one, "c:numFmt"));
  for (const format of labels()) setAttribute(format, "formatCode", "#,##0");
  const data = [
    ["季度", "金额", "增长率"],
    ["一季度", first ?? null, second ?? null],
  ];
  changeDeck(deck, [{ op: "chart", ...place, data }]);
  expect([...new Set(labels().map((format) => attribute(format, "formatCode")))]).toEqual(formats);
});

test("if the scale was fixed for the old figures, it is extended for the new ones", async () => {
  const deck = await open(CHART);
  const chart = deck.file.xml(deck.file.list(/charts\/chart\d+\.xml$/)[0]!);
  const scaling = child(descendants(chart, "c:valAx")[0], "c:scaling")!;
  for (const old of descendants(scaling, "c:max")) old.parentNode!.removeChild(old);
  scaling.appendChild(create(scaling, "c:max", { val: 1100 }));
  const data = [
    ["季度", "2024", "2025"],
    ["一季度", 2000, 10],
  ];
  const { lines, file } = change(deck, { op: "chart", ...place, data });
  expect(lines[0]).toContain("改为自动刻度");
  expect(file.text(file.list(/charts\/chart\d+\.xml$/)[0]!)).not.toContain("<c:max");
});

test("a chart that was called like its only series has no title with two", async () => {
  const deck = await open("```chart 柱状图\n季度,2024\n一季度,820\n```");
  const [chart] = descendants(deck.file.xml(deck.file.list(/charts\/chart\d+\.xml$/)[0]!), "c:chart");
  for (const old of descendants(chart!, "c:autoTitleDeleted")) remove(old);
  insert(chart!, create(chart!, "c:title"), chart!.firstChild);
  change(deck, {
    op: "chart",
    ...place,
    data: [
      ["季度", "2024", "2025"],
      ["一季度", 820, 910],
    ],
  });
  expect(child(chart, "c:title")).toBeUndefined();
  expect(attribute(child(chart, "c:autoTitleDeleted"), "val")).toBe("1");
});

test("a chart that only counts its points gets names for them, and a round one has no second series", async () => {
  const deck = await open("```chart 柱状图\n季度,2024\n一季度,820\n```");
  const chart = deck.file.xml(deck.file.list(/charts\/chart\d+\.xml$/)[0]!);
  descendants(chart, "c:cat").forEach(remove);
  const data = [
    ["季度", "2024", "2025"],
    ["二季度", 820, 910],
  ];
  expect(change(deck, { op: "chart", ...place, data }).text).toContain("2025（二季度 910）");

  const round = await open("```chart 饼图\n季度,2024\n一季度,820\n```");
  const [part] = round.file.list(/charts\/chart\d+\.xml$/);
  round.file.write(part!, round.file.text(part!).replaceAll("c:pieChart", "c:pie3DChart"));
  expect(() => changeDeck(round, [{ op: "chart", ...place, data }])).toThrow("饼图只能有一列数字");
});

test("if a chart has a whole workbook that can't be kept, its sheets are named", async () => {
  const { file, ...deck } = await open(CHART);
  const [part] = file.list(/^ppt\/embeddings\/.*\.xlsx$/);
  const workbook = new Workbook(file.bytes(part!));
  workbook.addSheet("客户");
  file.write(part!, workbook.save());
  const chart = file.xml(file.list(/charts\/chart\d+\.xml$/)[0]!);
  for (const formula of descendants(chart, "c:f")) formula.textContent = formula.textContent!.replaceAll("$C$", "$F$");
  const data = [
    ["季度", "2024", "2025"],
    ["一季度", 8, 9],
  ];
  const [line] = changeDeck({ file, ...deck }, [{ op: "chart", ...place, data }]);
  expect(line).toContain("原来的工作表没有了：Sheet1、客户");
});

const TABLE = "| 城市 | 收入 |\n| --- | --- |\n| 上海 | 120 |\n| 杭州 | 96 |\n| 合计 | 216 |";

test("the deck's name at the foot of its slides changes with it", async () => {
  const deck = await open(TABLE);
  expect(readDeck(deck, "a.pptx")).toContain("重复的文字（用 replace 修改）：汇报");
  expect(change(deck, { op: "replace", find: "汇报", with: "月报" }).text).not.toContain("汇报");
});

test("table rows are added and deleted, and their numbers refer to the table before the changes", async () => {
  const { text } = change(
    await open(TABLE),
    { op: "deleteRow", ...place, row: 2 },
    { op: "addRow", ...place, after: 3, cells: ["宁波", "58"] },
    { op: "addRow", ...place, after: 3, cells: ["苏州", "40"] },
    { op: "cell", ...place, row: 4, column: 2, with: "194" },
  );
  expect(text).toContain("2 | 杭州 | 96 |\n    3 | 宁波 | 58 |\n    4 | 苏州 | 40 |\n    5 | 合计 | 194 |");
});

async function openMerged(): Promise<Deck> {
  const deck = await open(TABLE);
  const rows = descendants(deck.slides[1]!.shapes[1]!.element, "a:tr");
  const cells = rows.map((row) => child(row, "a:tc")!);
  setAttribute(cells[1]!, "rowSpan", 2);
  setAttribute(cells[2]!, "vMerge", 1);
  return deck;
}

test.each<[DeckOperation, string]>([
  [{ op: "cell", ...place, row: 3, column: 1, with: "苏州" }, "文字在第 2 行第 1 格"],
  [{ op: "addRow", ...place, after: 2, cells: ["苏州", "58"] }, "放不下“苏州”"],
])("words that a merged cell would cover are refused", async (operation, answer) => {
  const deck = await openMerged();
  expect(() => changeDeck(deck, [operation])).toThrow(answer);
});

test("a row behind a merged cell joins it where it repeats what is shown there", async () => {
  const { file } = change(await openMerged(), { op: "addRow", ...place, after: 3, cells: ["（同上）", "58"] });
  const column = descendants(file.xml("ppt/slides/slide2.xml"), "a:tr").map((row) => child(row, "a:tc")!);
  expect(column.map((cell) => attribute(cell, "rowSpan") ?? attribute(cell, "vMerge"))).toEqual([
    undefined,
    "3",
    "1",
    "1",
    undefined,
  ]);
});

test.each(["", "上海"])("a merged cell grows and shrinks if rows are added with “%s” or deleted", async (name) => {
  const deck = await openMerged();
  const { file, text } = change(
    deck,
    { op: "addRow", ...place, after: 2, cells: [name, "新"] },
    { op: "deleteRow", ...place, row: 2 },
  );
  expect(text).toContain("2 | 上海 | 新 |\n    3 | （同上） | 96 |");
  const spans = descendants(file.xml("ppt/slides/slide2.xml"), "a:tc").map((cell) => attribute(cell, "rowSpan"));
  expect(spans.filter(Boolean)).toEqual(["2"]);
});

test("covered cells without any text don't hinder changes of rows", async () => {
  const deck = await openMerged();
  const covered = descendants(deck.slides[1]!.shapes[1]!.element, "a:tc").find((cell) => attribute(cell, "vMerge"));
  remove(child(covered, "a:txBody")!);
  const { text } = change(
    deck,
    { op: "addRow", ...place, after: 3, cells: ["苏州", "58"] },
    { op: "deleteRow", ...place, row: 2 },
  );
  expect(text).toContain("2 | 上海 | 96 |\n    3 | 苏州 | 58 |");
});

test("a table that no longer fits on its slide is reported", async () => {
  const many: DeckOperation[] = Array.from({ length: 30 }, () => ({ op: "addRow", ...place, cells: ["甲", "1"] }));
  const { lines } = change(await open(TABLE), ...many);
  expect(lines[0]).toContain("第 4 行是合计，不含新行");
  expect(lines[0]).not.toContain("超出页面");
  expect(lines.at(-1)).toContain("可能超出页面");
});

test("where a long word would be cut, columns get wider, and else the letters smaller", async () => {
  const tableWith = async (...names: string[]) => {
    const deck = await open(TABLE);
    for (const column of descendants(deck.slides[1]!.shapes[1]!.element, "a:gridCol"))
      setAttribute(column, "w", 914_400);
    const cells = names.map((words, at) => ({ op: "cell", ...place, row: 1, column: at + 1, with: words }) as const);
    const { file } = change(deck, ...cells);
    const table = descendants(file.xml("ppt/slides/slide2.xml"), "a:tbl")[0]!;
    const sizes = new Set(descendants(table, "a:rPr").map((look) => Number(attribute(look, "sz"))));
    const widths = descendants(table, "a:gridCol").map((column) => Number(attribute(column, "w")) / 914_400);
    return { sizes: [...sizes], widths };
  };
  expect(await tableWith("地区", "金额")).toEqual({ sizes: [1600], widths: [1, 1] });
  const { sizes, widths } = await tableWith("Province");
  expect([sizes, widths[0]! > 1.1, widths[0]! + widths[1]!]).toEqual([[1600], true, expect.closeTo(2)]);
  const long = await tableWith("Municipality", "Expenditures");
  expect([long.sizes.length, long.sizes[0]! < 1300, long.widths]).toEqual([1, true, [1, 1]]);
});

test("a table whose words fit with smaller letters isn't said to be too long", async () => {
  const rows = Array.from({ length: 9 }, (_, index) => `| 设备${index} | 工程部 | 完成 | 已经验收 | 120 |`);
  const deck = await open(
    ["| 项目 | 负责 | 状态 | 说明 | 预算 |", "| --- | --- | --- | --- | --- |", ...rows].join("\n"),
  );
  const words = "Installation & Commissioning of the equipment by the contractor";
  const longer = [2, 4, 6, 8].map((row) => ({ op: "cell", ...place, row, column: 4, with: words }) as const);
  const { lines, file } = change(deck, ...longer);
  const [look] = descendants(descendants(file.xml("ppt/slides/slide2.xml"), "a:tbl")[0]!, "a:rPr");
  expect(attribute(look, "sz")).toBe("1350");
  expect(lines.join()).not.toContain("六成");
});

test("lines of a cell are written as they are shown, and titles of charts are replaced", async () => {
  const deck = await open(TABLE);
  const [words] = descendants(deck.slides[1]!.shapes[1]!.element, "a:r");
  const next = words!.cloneNode(true) as Element;
  insertAfter(next, words!);
  insertAfter(create(words!, "a:br"), words!);
  const { file } = change(deck, { op: "cell", ...place, row: 1, column: 1, with: "City / Town" });
  const [cell] = descendants(file.xml("ppt/slides/slide2.xml"), "a:tc");
  expect(descendants(cell!, "a:p").map(({ textContent }) => textContent)).toEqual(["City", "Town"]);

  const chart = await open("```chart 饼图\n城市,收入\n上海,1\n```");
  const part = chart.file.list(/charts\/chart\d*\.xml$/)[0]!;
  const title = parseXml(`<a:p xmlns:a="${NAMESPACES.a}"><a:r><a:t>各地收入</a:t></a:r></a:p>`, part).documentElement!;
  chart.file.xml(part).documentElement!.appendChild(chart.file.xml(part).importNode(title, true));
  expect(changeDeck(chart, [{ op: "replace", find: "各地收入", with: "Revenue" }])).toEqual(["替换“各地收入”：1 处"]);
});
