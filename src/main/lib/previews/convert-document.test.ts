import { mkdtempSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Document, Packer, Paragraph } from "docx";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import {
  oldFileOf,
  packedZipOf,
  slideOf,
  slidesOf,
  spreadsheetOf,
  wordOf,
  wordParts,
  workbookParts,
  zipOf,
} from "../files/test-documents.ts";
import { convertDocxToHtml, convertOfficeToHtml } from "./convert-document.ts";

vi.setConfig({ testTimeout: 60_000 });
// The converting thread logs past this one's console.
vi.spyOn(process.stdout, "write").mockReturnValue(true);

const folder = mkdtempSync(join(tmpdir(), "velmora-documents-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
beforeEach(() => {
  const errors = vi.spyOn(console, "error").mockImplementation(() => {});
  return () => errors.mockRestore();
});

function put(name: string, bytes: Uint8Array | string): string {
  writeFileSync(join(folder, name), bytes);
  return join(folder, name);
}

const row = (...cells: string[]) => `<row>${cells.join("")}</row>`;
const cell = (attributes: string, value: string | number) => `<c ${attributes}><v>${value}</v></c>`;
const workbook = (sheets: string[], parts = {}, properties = "") =>
  convertOfficeToHtml(put("预算.xlsx", zipOf({ ...workbookParts(sheets, properties), ...parts })));

const STYLES = {
  "xl/styles.xml": `<styleSheet><numFmts><numFmt numFmtId="164" formatCode="[Red]0.00&quot;days&quot;"/><numFmt numFmtId="165" formatCode="yyyy&quot;年&quot;m&quot;月&quot;"/></numFmts><cellStyleXfs><xf numFmtId="14"/></cellStyleXfs><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/><xf numFmtId="164"/><xf numFmtId="165"/></cellXfs></styleSheet>`,
  "xl/sharedStrings.xml": "<x:sst><x:si><x:r><x:t>场</x:t></x:r><x:r><x:t>地 &lt;b&gt;'</x:t></x:r></x:si></x:sst>",
};

const TITLE = "2027年1月办公用品报价（含税，运费另计）";

test("cells read as their type and style say", async () => {
  const cases: [cells: string, text: string][] = [
    [cell('r="A1" t="s"', 0), "场地 <b>'"],
    [cell('r="A1" t="s"', 1) + cell('r="C1" t="b"', 0) + cell('r="D1"', ""), "\t\tFALSE"],
    [cell('r="A1"', 61), "61"],
    [cell('r="A1" s="1"', 61.75), "1900/3/1"],
    [cell('r="A1" s="1" t="n"', 46_082), "2026/3/1"],
    [cell('r="A1" s="2"', 61), "61.00days"],
    [cell('r="A1"', "0.30000000000000004"), "0.3"],
    [cell('r="A1" s="3"', 61), "1900年3月"],
    [cell('r="A1" s="1" t="str"', 61), "61"],
    [cell("", 1) + cell("", 2), "1\t2"],
    [cell('r="A1" t="str"', TITLE), TITLE],
  ];
  const preview = await workbook(
    [row(cell('r="A1" t="str"', " ")) + cases.map(([cells]) => row(cells)).join("")],
    STYLES,
  );
  expect(preview?.text.split("\n")).toEqual(["[表1]", ...cases.map(([, text]) => text)]);
  expect(preview?.html).toContain(
    '<tr><th class="office-row-heading">2</th><td>场地 &lt;b&gt;&#39;</td><td></td><td></td></tr>',
  );
  expect(preview?.html).toContain(`<td colspan="3">${TITLE}</td>`);
  expect(preview?.html).not.toContain("office-preview-notice");

  const mac = await workbook(
    [row(cell('r="A1" s="1"', 44_620))],
    { ...STYLES, "xl/charts/chart1.xml": "<c/>" },
    '<workbookPr date1904="1"/>',
  );
  expect(mac?.html).toContain("不显示图表");
  expect(mac?.text).toBe("[表1]\n2026/3/1");
});

test("hidden sheets come after the others", async () => {
  const parts = workbookParts([1, 2, 3].map((value) => row(cell("", value))));
  const hidden = parts["xl/workbook.xml"].replace('name="表1"', 'name="表1" state="veryHidden"');
  const preview = await convertOfficeToHtml(put("隐藏.xlsx", zipOf({ ...parts, "xl/workbook.xml": hidden })));
  expect(preview?.text).toBe("[表2]\n2\n[表3]\n3\n[表1（已隐藏）]\n1");
  expect(preview?.html).toMatch(/<a href="#(.+)">表1（已隐藏）<\/a>.*<h3 id="\1">表1/);
});

test("a large workbook is cut, and says where", async () => {
  const first = row(cell('r="AN1"', 40), cell('r="AO1"', 41)).repeat(201);
  const { html, text } = (await workbook([first, ...Array(8).fill("")]))!;
  expect(html).toContain("仅显示前 8 个工作表，每个工作表最多显示 200 行，每行最多显示 40 列");
  expect(html).toContain("<th>AN</th></tr>");
  expect(html.match(/这个工作表没有可预览的数据/g)).toHaveLength(7);
  expect(text.match(/\t40\n/g)).toHaveLength(200);
});

test("slides come in the presentation's order, or by their numbers", async () => {
  expect((await convertOfficeToHtml(put("a.PPTX", slidesOf("开场"))))?.html).toContain(
    '幻灯片 1</div><h3>开场</h3><div class="office-empty">这页没有更多可提取文本</div>',
  );
  const slides = {
    "ppt/slides/slide10.xml": slideOf("<a:p><a:r><a:t>十</a:t></a:r></a:p><a:p/><a:p><a:r><a:t> 点 </a:t></a:r></a:p>"),
    "ppt/slides/slide9.xml": slideOf(""),
    "ppt/slides/slide11.xml": slideOf("<a:p><a:r><a:t>尾</a:t></a:r></a:p>").replace("<p:sp>", "<p:pic/><p:sp>"),
  };
  const { html, text } = (await convertOfficeToHtml(put("b.pptx", zipOf(slides))))!;
  expect(text).toBe("幻灯片 1\n幻灯片 2\n十\n点\n幻灯片 3\n[图片]\n尾");
  expect(html).toMatch(/（无标题）.*<h3>十<\/h3><ul><li>点<\/li><\/ul>.*<h3>尾<\/h3><ul><li>\[图片\]<\/li><\/ul>/);
});

test("what the own reader cannot take shows as its text", async () => {
  const preview = await convertOfficeToHtml(put("renamed.xlsx", wordOf("只有文字")));
  expect(preview).toMatchObject({ kind: "spreadsheet", html: expect.stringContaining("<p>只有文字</p>") });
});

test.each([
  ["damaged.xlsx", spreadsheetOf("a").subarray(0, 300), "文件不是完整的 .xlsx"],
  ["empty.pptx", "", "文件是空的"],
  ["locked.xlsx", oldFileOf("EncryptedPackage"), "文件有打开密码。请在 Office 里去掉密码"],
  ["bad.docx", "no\0zip", "文件已损坏"],
])("%s says what is wrong", async (name, content, reason) => {
  const preview = await (name.endsWith("docx") ? convertDocxToHtml : convertOfficeToHtml)(put(name, content));
  expect(preview?.html).toContain(`<p>无法预览：${reason}`);
});

test("old and oversized files give nothing, and the next one opens", async () => {
  const large = put("large.xlsx", spreadsheetOf("a"));
  truncateSync(large, 50 * 1024 * 1024 + 1);
  for (const path of [put("old.xls", spreadsheetOf("a")), large]) expect(await convertOfficeToHtml(path)).toBeNull();
  const notice = '<div class="office-preview-notice">这里不显示字体、颜色、对齐和分页，请用默认应用打开查看';
  const good = await convertDocxToHtml(put("good.docx", wordOf("方案")));
  expect(good?.html).toBe(`${notice}</div><p>方案</p>`);
  const revised = wordOf('旧</w:t></w:r><w:ins w:id="1" w:author="王"><w:r><w:t>新</w:t></w:r></w:ins><w:r><w:t>');
  expect((await convertDocxToHtml(put("revised.docx", revised)))?.html).toContain(`${notice}；修订没有标出`);
  const titled = new Document({ sections: [{ children: [new Paragraph({ text: "合同", heading: "Title" })] }] });
  expect((await convertDocxToHtml(put("title.docx", await Packer.toBuffer(titled))))?.html).toMatch(
    /<h1 class="title">合同<\/h1>/,
  );
});

test("a very long document opens with its beginning, also in the middle of a table", async () => {
  const paragraph = (text: string) => `<w:p><w:r><w:t a=">">${text}</w:t></w:r></w:p>`;
  const table = (cells: string) => `<w:tbl><w:tr><w:tc>${cells}</w:tc></w:tr></w:tbl>`;
  const long = table("<w:p></w:p>".repeat(99_998) + paragraph("末") + paragraph("过"));
  const preview = await convertDocxToHtml(put("long.docx", zipOf(wordParts(long))));
  expect(preview?.html).toMatch(
    /^<div class="office-preview-notice">[^<]+；文档很长[^<]+<\/div><table>.*<p>末<\/p><\/td><\/tr><\/table>$/,
  );
});

test("a small file that unpacks to too much is given up, without a second reader", async () => {
  const padding = Buffer.alloc(201 * 1024 * 1024, " ");
  const bomb = packedZipOf({ ...workbookParts([row(cell('r="A1"', 1))]), "xl/sharedStrings.xml": padding });
  expect(await convertOfficeToHtml(put("bomb.xlsx", bomb))).toBeNull();
  expect(await convertDocxToHtml(put("bomb.docx", bomb))).toBeNull();
  const reason = "文件解开后超过 200 MB，太大了，没有读取。";
  expect(vi.mocked(console.error).mock.calls).toEqual([
    ["[file-preview] convertOfficeToHtml structured preview failed:", reason],
    ["[file-preview] convertDocxToHtml structured preview failed:", reason],
  ]);
});
