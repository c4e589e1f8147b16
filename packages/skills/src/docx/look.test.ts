import { openDocument } from "@velmora/documents/word/document.ts";
import { attribute, descendants, type Element } from "@velmora/documents/xml.ts";
import { expect, test } from "vitest";
import { expectWhole } from "../shared/test-office-file.ts";
import { changeDocument } from "./edit.ts";
import { readLook } from "./look.ts";
import { makeDocument } from "./new.ts";

test.each([
  ["黑体二号居中", { font: "黑体", size: 22, align: "center" }],
  ["仿宋三号，首行缩进两个字，行距28磅", { font: "仿宋", size: 16, indent: 2, line: { points: 28 } }],
  [
    "宋体 Times New Roman 小四 1.5倍行距 段后0.5行",
    { font: "宋体", latin: "Times New Roman", size: 12, line: { times: 1.5 }, after: 7.8 },
  ],
  [
    "微软雅黑 10.5磅 加粗 #c8102e 行距固定值 20 磅",
    { font: "微软雅黑", size: 10.5, bold: true, color: "C8102E", line: { points: 20 } },
  ],
  [
    "字体：仿宋_GB2312，字号：小四号，西文 Arial，两端对齐",
    { font: "仿宋_GB2312", latin: "Arial", size: 12, align: "both" },
  ],
])("%s", (text, look) => {
  expect(readLook(text)).toEqual(look);
});

test("unknown words in a format are reported, not ignored", () => {
  expect(() => readLook("仿宋 三号 漂亮一点")).toThrow("看不懂样式里的“漂亮一点”");
});

const DRAFT = `---
标题: 黑体二号居中
正文: 仿宋三号，首行缩进两个字，行距28磅
---
# 通知

各部门：

请于周五前上报。
`;

const looksOf = (element: Element) => ({
  fonts: descendants(element, "w:rFonts").map((font) => attribute(font, "w:eastAsia")),
  sizes: descendants(element, "w:sz").map((size) => attribute(size, "w:val")),
  lines: descendants(element, "w:spacing").map((spacing) => attribute(spacing, "w:line")),
});

test("a new document gets the formatting that its draft asks for, without cutting off pictures and titles", async () => {
  const bytes = await makeDocument(`${DRAFT}\n　　此致\n敬礼！`, "-");
  expectWhole(bytes);
  const { findStyle, file, blocks } = openDocument(bytes);
  expect(looksOf(findStyle("Title")!)).toMatchObject({ fonts: ["黑体"], sizes: ["44"] });
  expect(descendants(findStyle("BodyText")!, "w:ind").map((entry) => attribute(entry, "w:firstLineChars"))).toEqual([
    "200",
  ]);
  // The addressees and the last greeting aren't indented.
  expect(blocks.map((block) => descendants(block, "w:ind").length)).toEqual([0, 1, 0, 0, 1]);
  const minutes = openDocument(await makeDocument(DRAFT.replace("各部门：", "现将会议情况纪要如下："), "-"));
  expect(descendants(minutes.blocks[1]!, "w:ind")).toEqual([]);
  // Nor is a text indented twice.
  expect(blocks.at(-2)!.textContent).toBe("此致");
  const distances = descendants(file.xml("word/styles.xml"), "w:spacing").filter((entry) => attribute(entry, "w:line"));
  expect(distances.filter((entry) => !attribute(entry, "w:lineRule"))).toEqual([]);
});

test("an official document has page numbers at the outer edge, and its date at the end of the text, before the attachments", async () => {
  const draft = `---\nstyle: 公文\nauthor: 办公室\ndate: 2025年12月5日\n---\n${DRAFT.split("---\n")[2]}`;
  const attached = openDocument(await makeDocument(`${draft}\n\n<!-- 分页 -->\n\n附件\n\n值班表`, "-"));
  const last = attached.blocks.map((block) => block.textContent).slice(-5);
  expect(last).toEqual(["办公室", "2025年12月5日", "", "附件", "值班表"]);
  // A model may write the signature once more.
  const dated = draft.replace("2025年12月5日", "2025-12-05");
  const bytes = await makeDocument(`${dated}\n\n<!-- 分页 -->\n\n联系部门：\n\n办公室\n办公室\n2025年12月5日`, "-");
  expectWhole(bytes);
  const { blocks, file } = openDocument(bytes);
  expect(blocks.map((block) => block.textContent).slice(-4)).toEqual([
    "联系部门：",
    "办公室",
    "办公室",
    "2025年12月5日",
  ]);
  expect(file.text("word/settings.xml")).toContain("evenAndOddHeaders");
});

test("an official paper keeps its title beside that of its attachment, and its numbered points begin like paragraphs", async () => {
  const text = "# 通知\n\n1. 甲\n   - 乙\n\n<!-- 分页 -->\n\n附件 1\n\n# 名单\n\n## 说明";
  const bytes = await makeDocument(`---\nstyle: 公文\n---\n${text}`, "-");
  expectWhole(bytes);
  const { blocks, file } = openDocument(bytes);
  const styles = blocks.map((block) => descendants(block, "w:pStyle").map((style) => attribute(style, "w:val"))[0]);
  expect([styles[0], ...styles.slice(-3)]).toEqual(["Title", "BodyText", "Title", "Heading1"]);
  expect(attribute(descendants(blocks.at(-3)!, "w:ind")[0]!, "w:firstLineChars")).toBe("0");
  const indents = file.text("word/numbering.xml").match(/<w:ind [^>]*>/g);
  expect(indents).toContain('<w:ind w:left="0" w:firstLine="640"/>');
  expect(indents).toContain('<w:ind w:left="1480" w:hanging="360"/>');
});

test("the title of an attachment is one, even if the paper's own stands in its settings", async () => {
  const draft = "---\nstyle: 公文\ntitle: 通知\n---\n# 一、责任\n\n<!-- 分页 -->\n\n附件\n\n# 名单\n\n# 一、说明";
  const { blocks } = openDocument(await makeDocument(draft, "-"));
  const styles = blocks.flatMap((block) => descendants(block, "w:pStyle").map((style) => attribute(style, "w:val")));
  expect(styles).toEqual(["Title", "Heading1", "BodyText", "Title", "Heading1"]);
});

test("the formatting of existing paragraphs is changed, even if single words have their own", async () => {
  const document = openDocument(
    await makeDocument("# 方案\n\n## 背景\n\n收入**增长**。\n\n| 甲 |\n| --- |\n| 乙 |", "-"),
  );
  changeDocument(document, [
    { op: "format", part: "正文", look: "仿宋 三号 首行缩进2字 行距28磅" },
    { op: "format", part: "一级标题", look: "黑体 三号" },
  ]);
  expectWhole(document.file.save());
  const [title, heading, text, table] = document.blocks;
  expect(looksOf(text!)).toEqual({ fonts: Array(4).fill("仿宋"), sizes: Array(4).fill("32"), lines: ["560"] });
  expect(looksOf(heading!).fonts).toEqual(["黑体", "黑体"]);
  expect([title, table].flatMap((block) => looksOf(block!).fonts)).toEqual([]);
  expect(descendants(text!, "w:b")).toHaveLength(1);
});
