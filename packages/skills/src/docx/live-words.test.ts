// Citations, references and numbers as Word, Zotero, EndNote, Mendeley and Citavi write them, in paragraphs that are polished.
import { openDocument } from "@velmora/documents/word/document.ts";
import { expect, test } from "vitest";
import { expectWhole } from "../shared/test-office-file.ts";
import { changeDocument, type WordOperation } from "./edit.ts";
import { makeDocument } from "./new.ts";
import { readDocument } from "./read.ts";

const W = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const empty = await makeDocument("x", "-");

/** Returns the new text, where each citation, reference and number stands in "{}", and what was told. */
function change(body: string, ...operations: WordOperation[]) {
  const document = openDocument(empty);
  document.file.write(document.file.main, `<w:document ${W}><w:body>${body}</w:body></w:document>`);
  const opened = openDocument(document.file.save());
  const told = changeDocument(opened, operations).filter((line) => line.startsWith("注意"));
  const saved = opened.file.save();
  expectWhole(saved);
  const after = openDocument(saved);
  const xml = after.file.text(after.file.main);
  expect(xml.match(/"begin"/g)?.length).toBe(xml.match(/"end"/g)?.length);
  return {
    text: readDocument(after, "a.docx")
      .replace(/^.*\n\n/, "")
      .trim(),
    shown: showLive(xml),
    told: told.join(),
    xml,
  };
}

/** Shows the text of each paragraph with its marks: {field}, «bookmark» and ^raised or lowered^. */
const showLive = (xml: string) =>
  xml
    .replace(/<w:instrText.*?<\/w:instrText>/g, "")
    .replace(/<w:fldChar w:fldCharType="separate"\/?>|<w:sdtContent>/g, "{")
    .replace(/<w:fldChar w:fldCharType="end"\/?>|<\/w:sdtContent>/g, "}")
    .replace(/<w:bookmarkStart[^>]*>(<\/w:bookmarkStart>)?/g, "«")
    .replace(/<w:bookmarkEnd[^>]*>(<\/w:bookmarkEnd>)?/g, "»")
    .replace(/<w:t [^>]*\/>/g, "")
    .replace(/<w:vertAlign[^>]*"(super|sub)script"\/?>(?:(?!<\/w:r>).)*<w:t[^>]*>(.*?)<\/w:t>/g, "^$2^")
    .replace(/<\/w:p>/g, "\n")
    .replace(/<[^>]+>/g, "")
    .replaceAll("^^", "")
    .trim();

const run = (text: string, look = "") => `<w:r><w:rPr>${look}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
const RAISED = '<w:vertAlign w:val="superscript"/>';
const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
const order = (text: string) => `<w:r><w:instrText xml:space="preserve"> ${text} </w:instrText></w:r>`;
const field = (instruction: string, ...result: string[]) =>
  mark("begin") + order(instruction) + mark("separate") + result.join("") + mark("end");
const control = (kind: string, ...content: string[]) =>
  `<w:sdt><w:sdtPr>${kind}</w:sdtPr><w:sdtContent>${content.join("")}</w:sdtContent></w:sdt>`;
const paragraph = (...parts: string[]) => `<w:p>${parts.join("")}</w:p>`;

const ZOTERO = field("ADDIN ZOTERO_ITEM CSL_CITATION {}", ...["[", "3", "]"].map((text) => run(text, RAISED)));
/** Its data are a field inside the order. */
const ENDNOTE = field(
  `ADDIN EN.CITE </w:instrText></w:r>${field("ADDIN EN.CITE.DATA")}<w:r><w:instrText>`,
  run("(Li, 2020)"),
);
const MENDELEY = control('<w:tag w:val="MENDELEY_CITATION_v3_x"/>', run("[7]"));
const CITAVI = control('<w:tag w:val="CitaviPlaceholder#x"/>', field("ADDIN CitaviPlaceholder{}", run("(王，2021)")));
const WORD = control("<w:citation/>", field("CITATION Zha19 \\l 2052", run(" (张, 2019)")));

test.each([
  ["Zotero", ZOTERO, "[3]", "{^[3]^}"],
  ["EndNote", ENDNOTE, "(Li, 2020)", "{}{(Li, 2020)}"],
  ["Mendeley", MENDELEY, "[7]", "{[7]}"],
  ["Citavi", CITAVI, "(王，2021)", "{{(王，2021)}}"],
  ["Word", WORD, "(张, 2019)", "{{(张, 2019)}}"],
])(
  "a citation of %s stays alive where the new text has it, and no half is left where it hasn't",
  (_, live, words, shown) => {
    const body = paragraph(run("农田氮素流失严重"), live, run("，亟需治理。")) + paragraph(run("下一段。"));
    const text = (block: number, words: string): WordOperation => ({ op: "text", block, with: words });
    expect(change(body, text(1, `治理迫在眉睫：农田的氮流失已很严重${words}。`))).toMatchObject({
      shown: `治理迫在眉睫：农田的氮流失已很严重${shown}。\n下一段。`,
      told: "",
    });
    const moved = change(body, text(1, "亟需治理。"), { op: "insert", after: 1, text: `农田氮素流失严重${words}。` });
    expect(moved).toMatchObject({ shown: `亟需治理。\n农田氮素流失严重${shown}。\n下一段。`, told: "" });
    const joined = change(body, { op: "delete", block: 1 }, text(2, `农田氮素流失严重${words}。下一段。`));
    expect(joined).toMatchObject({ shown: `农田氮素流失严重${shown}。下一段。`, told: "" });
    const lost = change(body, text(1, "农田氮素流失严重，亟需治理。"));
    expect(lost.told).toContain(`没有引用 “${words}”`);
    expect(lost.xml).not.toMatch(/fldChar|instrText|<w:sdt>/);
  },
);

const CAPTION = paragraph(
  '<w:bookmarkStart w:id="1" w:name="_Ref6"/>',
  run("图 "),
  field("SEQ 图 \\* ARABIC", run("6")),
  '<w:bookmarkEnd w:id="1"/>',
  run(" 样点分布"),
);

test.each([
  ["other words", "图 6 研究区与样点的分布", "«图 {6}» 研究区与样点的分布"],
  ["another blank", "图6　样点分布图", "«图{6}»　样点分布图"],
  ["another language", "Figure 6. Sampling sites", "«Figure {6}». Sampling sites"],
])("a caption with %s keeps its number, and references find it", (_, text, shown) => {
  const changed = change(CAPTION + paragraph(run("见"), field("REF _Ref6 \\h", run("图 6"))), {
    op: "text",
    block: 1,
    with: text,
  });
  expect(changed).toMatchObject({ shown: `${shown}\n见{图 6}`, told: "" });
});

test("a translated caption keeps the number of its chapter, too", () => {
  const number = field("STYLEREF 1 \\s", run("1")) + run("-") + field("SEQ 图 \\* ARABIC \\s 1", run("1"));
  const { shown, xml } = change(paragraph(run("图"), number, run(" 样点分布")), {
    op: "text",
    block: 1,
    with: "Figure 1-1 Sampling sites",
  });
  expect(shown).toBe("Figure {1}-{1} Sampling sites");
  expect(xml.indexOf("STYLEREF")).toBeLessThan(xml.indexOf("SEQ"));
});

test("references stay where they are said if others before them have more blanks than the new text", () => {
  const see = field("REF _Ref6 \\h", run("图 6")) + run("和") + field("REF _Ref7 \\h", run("表 7"));
  const body = paragraph(MENDELEY, run("认为氮素流失与坡度有关，分布见"), see, run("。"));
  const { shown } = change(body, { op: "text", block: 1, with: "氮素流失与坡度有关，分布见图6和表7，这已由[7]证实。" });
  expect(shown).toBe("氮素流失与坡度有关，分布见{图 6}和{表 7}，这已由{[7]}证实。");
});

test("a translated reference is called like the translated caption", () => {
  const body = paragraph(run("分布见"), field("REF _Ref6 \\h", run("图 6")), run("。")) + CAPTION;
  const changed = change(
    body,
    { op: "text", block: 1, with: "Figure 6 shows the sites." },
    { op: "text", block: 2, with: "Figure 6. Sampling sites" },
  );
  expect(changed).toMatchObject({ shown: "{Figure 6} shows the sites.\n«Figure {6}». Sampling sites", told: "" });
});

test("a bookmark stays around a caption's number behind that of the chapter, and around its title", () => {
  const write = (text: string, ...parts: string[]) =>
    change(paragraph(...parts), { op: "text", block: 1, with: text }).shown;
  const bookmark = (inner: string) => `<w:bookmarkStart w:id="1" w:name="_Ref1"/>${inner}<w:bookmarkEnd w:id="1"/>`;
  const number = field("SEQ 表", run("1"));
  expect(write("表 2-1 水稻的产量", run("表 2-"), bookmark(number), run(" 产量"))).toBe("表 2-«{1}» 水稻的产量");
  expect(write("表 1 各组的水稻产量", run("表 "), number, run(" "), bookmark(run("各组产量")))).toBe(
    "表 {1} «各组的水稻产量»",
  );
});

test("a caption that has lost what references show is told", () => {
  const body = CAPTION + paragraph(run("见"), field("REF _Ref6 \\h", run("图 6")), run("。"));
  const { told, shown } = change(
    body,
    { op: "text", block: 1, with: "样点分布" },
    { op: "text", block: 2, with: "分布见图6。" },
  );
  expect(shown).toContain("分布见{图 6}。");
  const warning = expect.stringContaining("别处还引用着 “图 6”");
  expect(told).toEqual(warning);
  expect(change(body, { op: "delete", block: 1 })).toMatchObject({ shown: "见{图 6}。", told: warning });
});

test("a list of references stays one field without its first or last entry", () => {
  const list = [
    [mark("begin"), order("ADDIN ZOTERO_BIBL"), mark("separate"), run("[1] 甲")],
    [run("[2] 乙")],
    [run("[3] 丙"), mark("end")],
  ].map((parts) => paragraph(...parts));
  const body = [paragraph(run("前")), ...list, paragraph(run("后"))].join("");
  expect(change(body, { op: "delete", block: 4 }).shown).toBe("前\n{[1] 甲\n[2] 乙}\n后");
  expect(change(body, { op: "delete", block: 2 }).shown).toBe("前\n{[2] 乙\n[3] 丙}\n后");
  expect(change(body, { op: "delete", block: 2, to: 4 }).shown).toBe("前\n后");
});

test("a citation among replaced words stays alive if it is said again, and is named if not", () => {
  const body = paragraph(run("和王强的结果差不多"), ZOTERO, run("，见"), MENDELEY, run("。"));
  const replace = (find: string, words: string): WordOperation => ({ op: "replace", find, with: words });
  const both = change(
    body,
    replace("和王强的结果差不多[3]", "与王强[3]的结果相近"),
    replace("相近，见[7]", "相近（见[7]）"),
  );
  expect(both).toMatchObject({ shown: "与王强{^[3]^}的结果相近（见{[7]}）。", told: "" });
  expect(change(body, replace("，见[7]", "")).told).toContain("没有引用 “[7]”");
  expect(change(body, replace("7", "8"))).toMatchObject({ shown: expect.stringContaining("见{[8]}。"), told: "" });
});

test("a link whose words are others is named", () => {
  const link = `<w:hyperlink w:anchor="rules">${run("出入库规定")}</w:hyperlink>`;
  const write = (text: string) =>
    change(paragraph(run("详见"), link, run("。")), { op: "text", block: 1, with: text }).told;
  expect(write("See the storage rules.")).toContain("没有链接 “出入库规定”");
  expect(write("请参阅出入库规定。")).toBe("");
});

test("words within the mark of a text box are written into it, and never beside it", () => {
  const box = `<w:r><w:pict><w:txbxContent>${paragraph(run("凭票入场"))}</w:txbxContent></w:pict></w:r>`;
  const write = (text: string) => change(paragraph(run("说明："), box), { op: "text", block: 1, with: text }).text;
  expect(write("Note: [文本框：Tickets only]")).toContain("[1] Note: [文本框：Tickets only]\n");
  expect(() => write("[文本框：Tickets] [文本框：only]")).toThrow("文本框里的字用 replace 改");
  expect(write("请看说明：[文本框：凭票入场]")).toContain("[1] 请看说明：[文本框：凭票入场]\n");
});

test("bookmarks around the same words keep their own ones", () => {
  const bookmark = (name: string) =>
    `<w:bookmarkStart w:id="${name}" w:name="ZOTERO_${name}"/>${run("[3]")}<w:bookmarkEnd w:id="${name}"/>`;
  const body = paragraph(run("盐分降低产量"), bookmark("1"), run("，前人"), bookmark("2"), run("已有报道。"));
  const written = change(body, { op: "text", block: 1, with: "盐分使产量下降[3]，此前已有报道[3]。" });
  expect(written.shown).toBe("盐分使产量下降«[3]»，此前已有报道«[3]»。");
});

test("the number of a chapter is a reference only beside the same words", () => {
  const body = paragraph(run("方法见第"), field("REF _Ref3 \\r \\h", run("3")), run("章，共 5 个样点。"));
  const write = (text: string) => change(body, { op: "text", block: 1, with: text });
  expect(write("共 3 个样点，方法详见第3章。").shown).toBe("共 3 个样点，方法详见第{3}章。");
  expect(write("There are 3 sites; see Chapter 3.").shown).toBe("There are 3 sites; see Chapter {3}.");
  expect(write("共 3 个样点，第 3 次采样。")).toMatchObject({
    shown: "共 3 个样点，第 3 次采样。",
    told: expect.stringContaining("“见第3章”"),
  });
});

test("a lost reference doesn't take a number that another paragraph has said before", () => {
  const body = paragraph(run("结果如图"), field("REF _Ref5 \\h", run("5")), run("。")) + paragraph(run("地图5幅。"));
  const polished = change(
    body,
    { op: "text", block: 1, with: "结果从略。" },
    { op: "text", block: 2, with: "共有地图5幅。" },
  );
  expect(polished).toMatchObject({ shown: "结果从略。\n共有地图5幅。", told: expect.stringContaining("“如图5。”") });
});

test("a citation or an equation is the same in other signs, and the number of a point isn't one", () => {
  const body = paragraph(
    run("稻田是排放源"),
    ENDNOTE,
    run("，由"),
    field("REF _Ref8 \\h", run("(1)")),
    run("式算出。"),
  );
  const write = (text: string) => change(body, { op: "text", block: 1, with: text });
  expect(write("稻田是重要排放源（Li，2020），由式（1）算出。")).toMatchObject({
    shown: "稻田是重要排放源{}{(Li, 2020)}，由式{(1)}算出。",
    told: "",
  });
  expect(write("排放源：（1）稻田（Li，2020）；（2）湿地。").shown).toBe(
    "排放源：（1）稻田{}{(Li, 2020)}；（2）湿地。",
  );
});

test("raised and lowered numbers are read as such, and stay so", () => {
  const raised = (...texts: string[]) => texts.map((text) => run(text, RAISED)).join("");
  const lowered = run("2", '<w:vertAlign w:val="subscript"/>');
  const body = paragraph(
    run("CO"),
    lowered,
    run("为3×10"),
    raised("5"),
    run(" m·s"),
    raised("−", "1"),
    run("，偏高"),
    raised("[", "3", "]"),
    run("，共105处。"),
  );
  const read = "CO₂为3×10⁵ m·s⁻¹，偏高[3]，共105处。";
  const edit = (...operations: WordOperation[]) => change(body, ...operations);
  const polished = edit({ op: "text", block: 1, with: "CO₂约为3×10⁶ m·s⁻¹，明显偏高[3]，共有105处、8 m²。" });
  expect(polished.shown).toBe("CO^2^约为3×10^6^ m·s^-1^，明显偏高^[3]^，共有105处、8 m^2^。");
  const turned = edit({ op: "text", block: 1, with: "共105处偏高[3]，达到3×10⁵ m·s⁻¹的是CO₂。" });
  expect(turned.shown).toBe("共105处偏高^[3]^，达到3×10^5^ m·s^-1^的是CO^2^。");
  expect(edit({ op: "replace", find: "105", with: "106" }).text).toContain(read.replace("105", "106"));
  expect(edit({ op: "replace", find: "10⁵", with: "10⁶" }).shown).toContain("10^6^ m·s");
  expect(edit({ op: "replace", find: "CO2", with: "甲烷" }).text).toContain("甲烷为3×10⁵ m·s⁻¹");
  const split = edit(
    { op: "text", block: 1, with: "CO₂为3×10⁵ m·s⁻¹。" },
    { op: "insert", after: 1, text: "偏高[3]，共105处。" },
  );
  expect(split.shown).toBe("CO^2^为3×10^5^ m·s^-1^。\n偏高^[3]^，共105处。");
});

test("the paragraphs of a cell stay apart, each with its own look", () => {
  const lines = ["目标", "掌握概念", "会用工具"].map((text, index) =>
    paragraph(`<w:pPr><w:ind w:left="${index * 100}"/></w:pPr>`, run(text)),
  );
  const cell = (text: string) =>
    change(`<w:tbl><w:tblPr/><w:tblGrid/><w:tr><w:tc>${lines.join("")}</w:tc></w:tr></w:tbl><w:p/>`, {
      op: "cell",
      block: 1,
      row: 1,
      column: 1,
      with: text,
    });
  const indents = (xml: string) => Array.from(xml.matchAll(/<w:ind w:left="(\d+)"/g), ([, left]) => left);
  const longer = cell("教学目标 / 掌握基本概念 / 会用工具 / 能写报告");
  expect(longer.text).toContain("| 教学目标 / 掌握基本概念 / 会用工具 / 能写报告 |");
  expect(indents(longer.xml)).toEqual(["0", "100", "200", "200"]);
  expect(indents(cell("目标\n会用工具").xml)).toEqual(["0", "200"]);
});

test("a typed indent stays, which isn't shown, and so does the room above a line to sign", () => {
  const write = (old: string, text: string) =>
    change(paragraph(old), { op: "text", block: 1, with: text })
      .xml.replace(/<w:tab\/>/g, "\t")
      .replace(/<.*?>/g, "");
  expect(write(run("　　本批采购水泵。"), "本次采购水泵。")).toBe("　　本次采购水泵。");
  expect(write(run("　　本批采购水泵。"), "　　本次采购水泵。")).toBe("　　本次采购水泵。");
  expect(write(`<w:r><w:lastRenderedPageBreak/><w:tab/></w:r>${run("附件")}`, "附件二")).toBe("\t附件二");
  expect(write(run("　　　", '<w:u w:val="single"/>') + run("学校"), "实验学校")).toBe("实验学校");
  expect(write(run("　　年　　月　　日"), "2026年5月1日")).toBe("2026年5月1日");
  const insert = (old: string) => change(paragraph(old), { op: "insert", after: 1, text: "附件" }).shown;
  expect(insert(run("　　特此通知。"))).toContain("\n　　附件");
  expect(insert(run("　　　　　　　　5月1日"))).toContain("\n附件");
  const cell = `<w:tbl><w:tblPr/><w:tblGrid/><w:tr><w:tc>${paragraph()}${paragraph(run("签字："))}</w:tc></w:tr></w:tbl>`;
  const signed = change(cell + paragraph(), { op: "cell", block: 1, row: 1, column: 1, with: "签名：" });
  expect(signed.xml.match(/<w:p[ />]/g)).toHaveLength(3);
  const dated = cell.replace("签字：", "            年  月  日") + paragraph();
  const fill = (text: string) => change(dated, { op: "cell", block: 1, row: 1, column: 1, with: text }).xml;
  expect(fill("2026年3月5日")).toContain("            ");
  expect(fill("同意")).not.toContain("            ");
  const added = change(cell + paragraph(), { op: "addRow", block: 1, cells: ["备注"] });
  expect(added.xml.match(/<w:p[ />]/g)).toHaveLength(4);
});

test("a picture in a cell stays although the new text doesn't show it", () => {
  const logo = '<w:r><w:pict><v:imagedata xmlns:v="urn:schemas-microsoft-com:vml"/></w:pict></w:r>';
  const lines = [logo, run("远山公司"), run("电话 1234")].map((line) => paragraph(line)).join("");
  const body = `<w:tbl><w:tblPr/><w:tblGrid/><w:tr><w:tc>${lines}</w:tc></w:tr></w:tbl>${paragraph()}`;
  const { text } = change(body, { op: "cell", block: 1, row: 1, column: 1, with: "远山公司 / 电话 5678" });
  expect(text).toContain("| [图片] / 远山公司 / 电话 5678 |");
});

test("a table inside a cell stays, and its words aren't doubled", () => {
  const table = (...parts: string[]) =>
    `<w:tbl><w:tblPr/><w:tblGrid/><w:tr><w:tc>${parts.join("")}</w:tc></w:tr></w:tbl>`;
  const body = table(paragraph(run("设备")), table(paragraph(run("水泵"))), paragraph(run("共 3 台"))) + paragraph();
  const { text } = change(body, { op: "cell", block: 1, row: 1, column: 1, with: "设备清单 / 水泵 / 共 3 台" });
  expect(text).toContain("| 设备清单 / 水泵 / 共 3 台 |");
});
