// What theses and reports have: notes, formulas and tables, which later changes must not mix up.
import { openDocument } from "@velmora/documents/word/document.ts";
import { attribute, child, descendants } from "@velmora/documents/xml.ts";
import {
  Document,
  FootnoteReferenceRun,
  Math as Formula,
  MathFraction,
  MathRun,
  Packer,
  Paragraph,
  TextRun,
} from "docx";
import { expect, test } from "vitest";
import type { WordOperation } from "./edit.ts";
import { makeDocument } from "./new.ts";
import { change, read } from "./test-changes.ts";

const note = (text: string) => ({ children: [new Paragraph(text)] });
const fraction = new Formula({
  children: [new MathFraction({ numerator: [new MathRun("a+b")], denominator: [new MathRun("2")] })],
});
const thesis = await Packer.toBuffer(
  new Document({
    footnotes: { 1: note("年鉴"), 2: note("公报") },
    sections: [
      {
        children: [
          new Paragraph({
            children: [
              new TextRun("收入增长"),
              new FootnoteReferenceRun(1),
              new TextRun("，利润持平"),
              new FootnoteReferenceRun(2),
              new TextRun("，均值为"),
              fraction,
              new TextRun("。"),
            ],
          }),
          new Paragraph("下一段。"),
        ],
      },
    ],
  }),
);

test("notes and formulas are put where the new text has their marks", () => {
  expect(read(thesis)).toContain("[1] 收入增长[脚注1]，利润持平[脚注2]，均值为[公式1：(a+b)/2]。");
  const turned = change(
    thesis,
    { op: "text", block: 1, with: "均值[公式1]。利润没有变化[脚注2]" },
    { op: "text", block: 2, with: "收入上升[脚注1]。" },
  );
  // Notes are numbered in the order of the text.
  expect(read(turned)).toContain("[1] 均值[公式1：(a+b)/2]。利润没有变化[脚注1]\n[2] 收入上升[脚注2]。");
  expect(read(turned)).toContain("脚注1：公报\n脚注2：年鉴");
});

test.each<[string, WordOperation[], string]>([
  ["is forgotten", [{ op: "text", block: 1, with: "利润持平[脚注2]，均值[公式1]" }], "新文字里没有 [脚注1]"],
  ["is written twice", [{ op: "text", block: 1, with: "[脚注1][脚注1][脚注2][公式1]" }], "写了两次"],
  ["is a new formula", [{ op: "text", block: 2, with: "即[公式2：x+y]" }], "公式不能新写"],
  ["isn't there", [{ op: "text", block: 2, with: "又[脚注3]" }], "没有 [脚注3]"],
  ["loses its place", [{ op: "replace", find: "增长，利润持平", with: "和支出" }], "看不出它在新文字里的位置"],
  ["would go to another sentence", [{ op: "replace", find: "，利润持平", with: "" }], "里有 [脚注2]"],
])("a note that %s is reported", (_, operations, message) => {
  expect(() => change(thesis, ...operations)).toThrow(message);
});

test("a note is only deleted if that is requested, and the text around it can be changed", () => {
  const shorter = change(thesis, { op: "text", block: 1, with: "利润持平[脚注2]", drop: ["脚注1", "[公式1]"] });
  expect(read(shorter)).toContain("[1] 利润持平[脚注1]\n");
  const fewer = change(thesis, { op: "replace", find: "持平", with: "" });
  expect(read(fewer)).toContain("，利润[脚注2]，");
  const replaced = change(thesis, { op: "replace", find: "增长，利润持平", with: "下降，利润持平" });
  expect(read(replaced)).toContain("收入下降[脚注1]，利润持平[脚注2]");
});

const TABLE = ["| 地区 | 金额 |", "| --- | --- |", "| 华南 | 980 |", "| 华北 | 1,020 |"];

test("a new table gets the formatting of an existing one", async () => {
  const bytes = await makeDocument(
    "正文\n\n| 门店 | 电话 | 面积 |\n| - | - | - |\n| 甲 | 无 | 90 |\n| 乙 | 无 | 80 |\n\n结尾",
    "-",
  );
  const changed = change(bytes, { op: "insert", after: 1, text: ["各地区如下：", ...TABLE] });
  expect(read(changed)).toContain("[2] 各地区如下：\n[3] 表格，3 行 × 2 列\n  1 | 地区 | 金额 |\n  2 | 华南 | 980 |");
  const [added, old] = openDocument(changed).blocks.filter(({ localName }) => localName === "tbl");
  const looks = [added!, old!].map((table) => ({
    style: attribute(child(table, "w:tblPr", "w:tblStyle"), "w:val"),
    heads: descendants(table, "w:tblHeader").length,
    width: descendants(table, "w:gridCol").reduce((sum, column) => sum + Number(attribute(column, "w:w")), 0),
    numbers: attribute(descendants(table, "w:jc").at(-1), "w:val"),
  }));
  expect(looks[0]).toEqual({ ...looks[1], width: expect.closeTo(looks[1]!.width, -1) });
});

test("the first table of a document gets lines, and a paragraph after it", async () => {
  const changed = change(await makeDocument("正文", "-"), { op: "insert", after: 1, text: TABLE.join("\n") });
  const { blocks } = openDocument(changed);
  expect(blocks.map(({ localName }) => localName)).toEqual(["p", "tbl", "p"]);
  expect(descendants(blocks[1]!, "w:tblBorders")).toHaveLength(1);
});

test("formatting a range also changes paragraphs that were inserted there before", async () => {
  const changed = change(
    await makeDocument("正文", "-"),
    { op: "insert", after: 1, text: "新段" },
    { op: "format", part: "正文", look: "居中" },
  );
  const alignments = openDocument(changed).blocks.map((block) => attribute(child(block, "w:pPr", "w:jc"), "w:val"));
  expect(alignments).toEqual(["center", "center"]);
});
