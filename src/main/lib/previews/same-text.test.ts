import { PDFDocument, PDFHexString, type PDFPage } from "@cantoo/pdf-lib";
import { OfficePackage } from "@velmora/documents/office-package.ts";
import { openDeck } from "@velmora/documents/slides/deck.ts";
import { documentText } from "@velmora/documents/text.ts";
import { openDocument } from "@velmora/documents/word/document.ts";
import { addResults } from "@velmora/documents/workbook/missing-results.ts";
import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { expect, test } from "vitest";
import { readDocument } from "../../../../packages/skills/src/docx/read.ts";
import { withPdf } from "../../../../packages/skills/src/pdf/document.ts";
import { readPages } from "../../../../packages/skills/src/pdf/read.ts";
import { readDeck } from "../../../../packages/skills/src/pptx/read.ts";
import { readWorkbook } from "../../../../packages/skills/src/xlsx/read.ts";
import { oldWordOf, relations, slideOf, slideParts, wordParts, workbookParts, zipOf } from "../files/test-documents.ts";
import { convertPresentation } from "./presentation.ts";
import { convertSpreadsheet } from "./spreadsheet.ts";
import { convertWord } from "./word.ts";

/** Without what each reader puts between the texts. */
function wordsOf(shown: string): string {
  return shown
    .replace(/<[^>]+>/g, " ")
    .replaceAll("&amp;", "&")
    .replace(/[|\s/]+/g, " ");
}

const run = (content: string) => `<w:r>${content}</w:r>`;
const text = (words: string) => run(`<w:t xml:space="preserve">${words}</w:t>`);
const line = (...content: string[]) => `<w:p>${content.join("")}</w:p>`;
const cell = (content: string, look = "") => `<w:tc><w:tcPr>${look}</w:tcPr>${content}</w:tc>`;
const table = (...rows: string[][]) =>
  `<w:tbl>${rows.map((cells) => `<w:tr>${cells.join("")}</w:tr>`).join("")}</w:tbl>`;
const notes = (kind: string, entry: string) =>
  `<w:${kind}s><w:${entry} w:id="7" w:author="王">${line(text("依据"))}</w:${entry}></w:${kind}s>`;
const field = (data: string) =>
  `${run(`<w:fldChar w:fldCharType="begin"><w:ffData>${data}</w:ffData></w:fldChar>`)}${run("<w:instrText> FORMCHECKBOX </w:instrText>")}${run('<w:fldChar w:fldCharType="end"/>')}`;
const box = (value: number) =>
  `<w:sdt><w:sdtPr><w14:checkbox><w14:checked w14:val="${value}"/></w14:checkbox></w:sdtPr><w:sdtContent>${text("?")}</w:sdtContent></w:sdt>`;

/** A field with its order for Word, which may be in several pieces. */
const fieldOf = (orders: string[], result = "") => {
  const mark = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
  const order = orders.map((piece) => run(`<w:instrText>${piece}</w:instrText>`)).join("");
  return mark("begin") + order + mark("separate") + result + mark("end");
};

type Case = [name: string, content: string, texts: string[], parts?: Record<string, string>];

const WORD: Case[] = [
  ["two lines in a cell", table([cell(line(run("<w:t>120</w:t><w:br/><w:t>35</w:t>")))]), ["120 35"]],
  ["two paragraphs in a cell", table([cell(line(text("120")) + line(text("35")))]), ["120 35"]],
  [
    "a page's number, also if no program has counted yet",
    line(text("甲"), fieldOf([" PAGE "]), text("乙"), fieldOf([" PAGE "], text("3"))),
    ["甲1乙3"],
  ],
  [
    "ticks of symbol fonts",
    line(
      run('<w:sym w:font="Wingdings" w:char="F0FE"/>'),
      text("甲"),
      run('<w:sym w:font="Wingdings" w:char="F0A8"/>'),
      text("乙"),
    ),
    ["☑甲☐乙"],
  ],
  [
    "ticks typed in a symbol font",
    line(run('<w:rPr><w:rFonts w:ascii="Wingdings"/></w:rPr><w:t>þ</w:t>'), text("甲")),
    ["☑甲"],
  ],
  ["ticks to click on", line(box(1), text("甲"), box(0), text("乙")), ["☑甲☐乙"]],
  [
    "ticks of old forms",
    line(
      field('<w:checkBox><w:default w:val="0"/><w:checked/></w:checkBox>'),
      text("甲"),
      field('<w:checkBox><w:default w:val="0"/></w:checkBox>'),
      text("乙"),
    ),
    ["☑甲☐乙"],
  ],
  [
    "a choice of old forms",
    line(
      text("选"),
      field('<w:ddList><w:result w:val="1"/><w:listEntry w:val="甲"/><w:listEntry w:val="乙"/></w:ddList>'),
    ),
    ["选乙"],
  ],
  ["a tick over a box", line(fieldOf(["eq \\o\\ac(□,", "√", ")"]), text("同意")), ["√同意"]],
  [
    "a footnote",
    line(text("增长"), run('<w:footnoteReference w:id="7"/>')),
    ["增长", "依据"],
    { footnotes: notes("footnote", "footnote") },
  ],
  [
    "an endnote",
    line(text("增长"), run('<w:endnoteReference w:id="7"/>')),
    ["增长", "依据"],
    { endnotes: notes("endnote", "endnote") },
  ],
  [
    "a comment on two paragraphs",
    '<w:commentRangeStart w:id="7"/>' +
      line(text("增长")) +
      line(text("稳定"), '<w:commentRangeEnd w:id="7"/>', run('<w:commentReference w:id="7"/>')),
    ["稳定[批注7]", "批注7（王，关于“增长 稳定”）：依据"],
    { comments: notes("comment", "comment") },
  ],
  [
    "the head of the pages",
    line(text("正文")),
    ["正文", "页眉：机密"],
    { header: `<w:hdr>${line(text("机密"))}</w:hdr>` },
  ],
  [
    "a foot with nothing but the page's number",
    line(text("正文")),
    ["正文", "页脚：页码"],
    { footer: `<w:ftr>${line(fieldOf([" PAGE "]), text(" / "), fieldOf([" NUMPAGES "], text("2")))}</w:ftr>` },
  ],
  [
    "a date beside the page's number",
    line(text("正文")),
    ["正文", "页脚：2026-12-29 1"],
    { footer: `<w:ftr>${line(text("2026-12-29 "), fieldOf([" PAGE "]))}</w:ftr>` },
  ],
  [
    "a text box",
    line(
      text("甲"),
      run(
        `<w:pict><v:shape><v:textbox><w:txbxContent>${line(text("框中"))}</w:txbxContent></v:textbox></v:shape></w:pict>`,
      ),
    ),
    ["甲", "框中"],
  ],
  [
    "a field in the short form",
    line(text("共"), `<w:fldSimple w:instr="NUMPAGES">${text("8")}</w:fldSimple>`, text("页")),
    ["共8页"],
  ],
  [
    "a formula",
    line(
      text("均值"),
      "<m:oMath><m:bar><m:e><m:r><m:t>x</m:t></m:r></m:e></m:bar><w:del><m:r><m:t>3</m:t></m:r></w:del><m:f><m:num><m:r><m:t>a+b</m:t></m:r></m:num><m:den><m:r><m:t>2</m:t></m:r></m:den></m:f></m:oMath>",
    ),
    ["均值", "x\u0305(a+b) 2"],
  ],
  [
    "pinyin above a character",
    line(run(`<w:ruby><w:rt>${text("lǐ")}</w:rt><w:rubyBase>${text("李")}</w:rubyBase></w:ruby>`), text("明")),
    ["李明"],
  ],
  [
    "deleted words",
    line(text("付"), `<w:del>${run("<w:delText>一</w:delText>")}</w:del><w:ins>${text("二")}</w:ins>`, text("次")),
    ["付二次"],
  ],
  [
    "a clause that Word numbers",
    `<w:p><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr>${text("付款")}</w:p>`,
    ["第一条 付款"],
    {
      numbering:
        '<w:numbering><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:numFmt w:val="chineseCounting"/><w:lvlText w:val="第%1条"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>',
    },
  ],
  [
    "articles that run on through the chapters, in a list that belongs to a style",
    [0, 1, 0, 1]
      .map((level) => `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="2"/></w:numPr>`)
      .map((look, index) => `<w:p><w:pPr>${look}</w:pPr>${text("甲乙丙丁"[index]!)}</w:p>`)
      .join(""),
    ["第一章 甲", "第一条 乙", "第二章 丙", "第二条 丁"],
    {
      numbering: `<w:numbering><w:abstractNum w:abstractNumId="0">${["章", "条"]
        .map(
          (name, level) =>
            `<w:lvl w:ilvl="${level}"><w:numFmt w:val="chineseCounting"/><w:lvlRestart w:val="0"/><w:lvlText w:val="第%${level + 1}${name}"/></w:lvl>`,
        )
        .join(
          "",
        )}<w:styleLink w:val="L"/></w:abstractNum><w:abstractNum w:abstractNumId="1"><w:numStyleLink w:val="L"/></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num><w:num w:numId="2"><w:abstractNumId w:val="1"/></w:num></w:numbering>`,
      styles:
        '<w:styles><w:style w:type="numbering" w:styleId="L"><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style></w:styles>',
    },
  ],
  [
    "clauses after one whose deletion is marked",
    ["甲", "", "乙"]
      .map((words) => {
        const deletion = words ? "" : "<w:rPr><w:del/></w:rPr>";
        const look = `<w:pPr><w:numPr><w:numId w:val="1"/></w:numPr>${deletion}</w:pPr>`;
        return `<w:p>${look}${words ? text(words) : "<w:del><w:r><w:delText>旧</w:delText></w:r></w:del>"}</w:p>`;
      })
      .join(""),
    ["1 甲", "2 乙"],
    {
      numbering:
        '<w:numbering><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:lvlText w:val="%1"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>',
    },
  ],
  [
    "a clause whose style names a list, but no other level than the style that it is based on",
    `<w:p><w:pPr><w:pStyle w:val="B"/></w:pPr>${text("甲")}</w:p>`,
    ["第一条 甲"],
    {
      numbering:
        '<w:numbering><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:pStyle w:val="B"/><w:lvlText w:val="第%1章"/></w:lvl><w:lvl w:ilvl="1"><w:numFmt w:val="chineseCounting"/><w:lvlText w:val="第%2条"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>',
      styles:
        '<w:styles><w:style w:styleId="A"><w:pPr><w:numPr><w:ilvl w:val="1"/><w:numId w:val="2"/></w:numPr></w:pPr></w:style><w:style w:styleId="B"><w:basedOn w:val="A"/><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style></w:styles>',
    },
  ],
];

const SLIDES: Case[] = [
  ["a title on two lines", "<a:p><a:r><a:t>年度</a:t></a:r><a:br/><a:r><a:t>总结</a:t></a:r></a:p>", ["年度 总结"]],
  [
    "a slide's own number",
    '<a:p><a:r><a:t>甲</a:t></a:r></a:p><a:p><a:fld type="slidenum"><a:t>1</a:t></a:fld></a:p>',
    ["甲"],
  ],
  [
    "notes",
    "<a:p><a:r><a:t>要点</a:t></a:r></a:p>",
    ["要点", "备注：先问好"],
    {
      "ppt/slides/_rels/slide1.xml.rels": relations(["notesSlide", "../notesSlides/notesSlide1.xml"]),
      "ppt/notesSlides/notesSlide1.xml": slideOf("<a:p><a:r><a:t>先问好</a:t></a:r></a:p>", "body"),
    },
  ],
  [
    "notes in a text box",
    "<a:p><a:r><a:t>要点</a:t></a:r></a:p>",
    ["要点", "备注：先问好"],
    {
      "ppt/slides/_rels/slide1.xml.rels": relations(["notesSlide", "../notesSlides/notesSlide1.xml"]),
      "ppt/notesSlides/notesSlide1.xml": slideOf("<a:p><a:r><a:t>先问好</a:t></a:r></a:p>").replace(/<p:ph[^>]*>/, ""),
    },
  ],
  [
    "a comment",
    "<a:p><a:r><a:t>要点</a:t></a:r></a:p>",
    ["要点", "批注（王）：写明来源"],
    {
      "ppt/slides/_rels/slide1.xml.rels": relations(["comments", "../comments/1.xml"]),
      "ppt/comments/1.xml": '<cmLst><cm authorId="3"><text>写明来源</text></cm></cmLst>',
      "ppt/_rels/presentation.xml.rels": relations(["slide", "slides/slide1.xml"], ["authors", "authors.xml"]),
      "ppt/authors.xml": '<authorLst><author id="3" name="王"/></authorLst>',
    },
  ],
];

const formula = (place: string, content: string, value = "") => `<c r="${place}"><f>${content}</f>${value}</c>`;
const number = (place: string, value: string) => `<c r="${place}"><v>${value}</v></c>`;
const sheet1 = "xl/worksheets/_rels/0.xml.rels";

const WORKBOOKS: Case[] = [
  ["numbers of Java programs", number("A1", "2.0260105123456E13") + number("B1", "3.0"), ["20260105123456 3"]],
  [
    "totals that nobody has calculated yet",
    number("A1", "2") + formula("B1", "SUM(A1:A1)+3") + formula("C1", "B1*2", "<v>0.0</v>"),
    ["2 5 10"],
  ],
  [
    "comments",
    number("A1", "2"),
    ["批注 A1：先核对 再付款"],
    {
      // The names of parts don't depend on case.
      [sheet1]: relations(["comments", "../Comments1.xml"]),
      "xl/comments1.xml": `<comments><comment ref="A1"><text><r><t>先核对\n</t></r><r><t>再付款</t></r></text></comment></comments>`,
    },
  ],
  [
    "text boxes",
    number("A1", "2"),
    ["口径：含税"],
    {
      [sheet1]: relations(["drawing", "/xl/drawings/d.xml"]),
      "xl/drawings/d.xml": `<d:wsDr xmlns:d="d" xmlns:a="a"><d:txBody><a:p><a:r><a:t>口径：含税</a:t></a:r></a:p></d:txBody></d:wsDr>`,
    },
  ],
  [
    "how a name is said, above it",
    '<c r="A1" t="inlineStr"><is><t>李明</t><rPh sb="0" eb="1"><t>lǐ</t></rPh></is></c><c r="B1"><v>1</v></c>',
    ["李明 1"],
  ],
];

/** Each line has its place, and what follows it is put there after all lines. */
async function pdfWith(lines: readonly string[], add: (document: PDFDocument, page: PDFPage) => void) {
  const document = await PDFDocument.create();
  const page = document.addPage();
  for (const [index, words] of lines.entries()) page.drawText(words, { x: 50, y: 700 - index * 40, size: 12 });
  add(document, page);
  return document.save();
}

const annotate = (subtype: string, words: string, y: number) => (document: PDFDocument, page: PDFPage) => {
  const [left, right, top] = [120, 220, y + 16];
  const Rect = [left, y, right, top];
  const Contents = PDFHexString.fromText(words);
  const QuadPoints = [left, top, right, top, left, y, right, y];
  page.node.addAnnot(
    document.context.register(document.context.obj({ Type: "Annot", Subtype: subtype, Rect, Contents, QuadPoints })),
  );
};

const PDFS: [name: string, make: () => Promise<Uint8Array>, texts: string[]][] = [
  [
    "filled fields and ticks",
    () =>
      pdfWith(["Name:", "Paid"], (document, page) => {
        const form = document.getForm();
        const name = form.createTextField("a");
        name.setText("Li Ming");
        name.addToPage(page, { x: 120, y: 696, width: 100, height: 18 });
        const paid = form.createCheckBox("b");
        paid.addToPage(page, { x: 120, y: 656, width: 12, height: 12 });
        paid.check();
      }),
    ["Name: Li Ming Paid ☑"],
  ],
  [
    "a list to choose from",
    () =>
      pdfWith(["Colour:"], (document, page) => {
        const list = document.getForm().createOptionList("a");
        list.addOptions(["red", "blue"]);
        list.select("blue");
        list.addToPage(page, { x: 120, y: 690, width: 100, height: 30 });
      }),
    ["☐ red", "☑ blue"],
  ],
  [
    "text typed onto the page",
    () => pdfWith(["Date:", "End"], annotate("FreeText", "3月1日", 698)),
    ["Date: 3月1日 End"],
  ],
  [
    "a note beside a line",
    () => pdfWith(["Total", "Paid"], annotate("Text", "请核对", 698)),
    ["Total", "批注（靠近“Total”）：请核对"],
  ],
  [
    "a comment on some words",
    () => pdfWith(["Total in EUR incl. tax"], annotate("Highlight", "请核对", 698)),
    ["批注（关于“incl. tax”）：请核对"],
  ],
  [
    "cells that were written after the others",
    () =>
      pdfWith([], (_, page) => {
        const cells: [string, number, number][] = [
          ["Name", 50, 700],
          ["Kind", 150, 700],
          ["Price", 300, 700],
          ["Pipe", 50, 680],
          ["8", 300, 680],
          ["Tap", 50, 660],
          ["35", 300, 660],
          ["PVC", 150, 680],
          ["brass", 150, 660],
        ];
        for (const [words, x, y] of cells) page.drawText(words, { x, y, size: 12 });
      }),
    ["Pipe PVC 8 Tap brass 35"],
  ],
];

const look = (number: number, ...value: number[]) => Buffer.from(Uint16Array.of(number, ...value).buffer);

const OLD_FILES: [name: string, file: Buffer, texts: string[]][] = [
  [
    "ticks of symbol fonts",
    oldWordOf("(甲(乙\r", { characters: [[1, look(0x6a09, 0, 0xf0fe)], [1], [1, look(0x6a09, 0, 0xf0a8)], [2]] }),
    ["☑甲☐乙"],
  ],
  [
    "a clause that Word numbers",
    oldWordOf("付款\r", { paragraphs: [[3, look(0x460b, 1)]], levels: [[37, "第\0条"]] }),
    ["第一条 付款"],
  ],
];

/** What each place shows. Works and chats get the same text. Old files must be saved anew for skills and previews. */
const READERS: Record<string, (bytes: Uint8Array) => Promise<Record<string, string>>> = {
  docx: async (bytes) => ({
    preview: await convertWord(bytes),
    skill: readDocument(openDocument(bytes), "a.docx"),
  }),
  pptx: async (bytes) => ({
    preview: convertPresentation(bytes, "a.pptx").html,
    skill: readDeck(openDeck(bytes), "a.pptx"),
  }),
  xlsx: async (bytes) => {
    const workbook = new Workbook(bytes, "read");
    addResults(workbook);
    using book = await OfficePackage.open(bytes);
    return {
      preview: (await convertSpreadsheet(book, "a.xlsx")).html,
      skill: await readWorkbook(workbook, "a.xlsx", {}),
    };
  },
  // The preview shows the pages themselves.
  pdf: async (bytes) => ({ skill: await withPdf(bytes, (pdf) => readPages(pdf, "a.pdf")) }),
  doc: async () => ({}),
};

const zipped = (cases: readonly Case[], partsOf: (content: string, parts?: Case[3]) => Record<string, string>) =>
  cases.map(([name, content, texts, parts]) => [name, () => zipOf(partsOf(content, parts)), texts] as const);

const FILES = {
  docx: zipped(WORD, wordParts),
  pptx: zipped(SLIDES, (paragraphs, parts) => ({ ...slideParts(paragraphs), ...parts })),
  xlsx: zipped(WORKBOOKS, (cells, parts) => ({ ...workbookParts([`<row r="1">${cells}</row>`]), ...parts })),
  pdf: PDFS,
  doc: OLD_FILES.map(([name, file, texts]) => [name, () => file, texts] as const),
};

test.each(
  Object.entries(FILES).flatMap(([kind, files]) => files.map(([name, make, texts]) => ({ kind, name, make, texts }))),
)("works, chats, previews and skills read the same in a .$kind file: $name", async ({ kind, make, texts }) => {
  const bytes = await make();
  const shown = { read: await documentText(bytes, `.${kind}`), ...(await READERS[kind]!(bytes)) };
  for (const [reader, all] of Object.entries(shown))
    for (const expected of texts) expect(wordsOf(all!), reader).toContain(expected);
});

test("a link that Word stores as a field can be followed in the preview", async () => {
  const link = line(fieldOf([' HYPERLINK "https://example.com/" '], text("官网")));
  expect(await convertWord(zipOf(wordParts(link)))).toContain('<p><a href="https://example.com/">官网</a></p>');
});

test("joined cells keep the others in their columns, and rows that were deleted are left out", async () => {
  const cells = (...texts: [string, string?][]) => texts.map(([words, look]) => cell(line(text(words)), look));
  const body = table(
    cells(["姓名", '<w:gridSpan w:val="2"/>'], ["一月"]),
    cells(["张三", '<w:vMerge w:val="restart"/>'], ["工资"], ["900"]),
    cells(["", "<w:vMerge/>"], ["津</w:t><w:tab/><w:t>贴"], ["100"]),
  );
  const deleted = `<w:tr><w:trPr><w:del/></w:trPr>${cell(line(text("旧")))}</w:tr>`;
  const bytes = zipOf(wordParts(body.replace("</w:tr>", `</w:tr>${deleted}`)));
  expect(await documentText(bytes, ".docx")).toBe(
    "有 1 处未接受的修订；这里按接受后的样子显示。\n\n姓名\t\t一月\n张三\t工资\t900\n（同上）\t津 贴\t100",
  );
  expect(readDocument(openDocument(bytes), "a.docx")).toContain(
    "1 | 姓名 |  | 一月 |\n  3 | 张三 | 工资 | 900 |\n  4 | （同上） |",
  );
  expect(await convertWord(bytes)).toMatch(/colspan="2"(?!.*旧).*rowspan="2"/);
});
