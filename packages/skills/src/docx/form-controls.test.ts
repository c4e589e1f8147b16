import { openDocument } from "@velmora/documents/word/document.ts";
import { expect, test } from "vitest";
import { wordParts, zipOf } from "../../../../src/main/lib/files/test-documents.ts";
import { expectWhole } from "../shared/test-office-file.ts";
import { changeDocument, type WordOperation } from "./edit.ts";
import { readDocument } from "./read.ts";

const run = (content: string) => `<w:r>${content}</w:r>`;
const text = (words: string) => run(`<w:t xml:space="preserve">${words}</w:t>`);
const mark = (type: string, data = "") => run(`<w:fldChar w:fldCharType="${type}">${data}</w:fldChar>`);
const oldField = (order: string, data: string) =>
  mark("begin", `<w:ffData>${data}</w:ffData>`) + run(`<w:instrText>${order}</w:instrText>`) + mark("end");
const oldBox = oldField("FORMCHECKBOX", '<w:checkBox><w:default w:val="0"/></w:checkBox>');
const oldList = oldField(
  "FORMDROPDOWN",
  '<w:ddList><w:listEntry w:val="请选择"/><w:listEntry w:val="工程部"/></w:ddList>',
);
const control = (looks: string, content: string) =>
  `<w:sdt><w:sdtPr>${looks}</w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
const box = (isOn: number, sign: string) =>
  control(
    `<w14:checkbox><w14:checked w14:val="${isOn}"/><w14:checkedState w14:val="0052" w14:font="Wingdings 2"/></w14:checkbox>`,
    run(sign),
  );
const hint = control("<w:showingPlcHdr/>", run('<w:rPr><w:rStyle w:val="a3"/></w:rPr><w:t>单击此处输入</w:t>'));

const FORM = [
  oldBox + text(" 工位　") + oldBox + text(" 电脑"),
  text("部门：") + oldList,
  box(1, '<w:sym w:font="Wingdings 2" w:char="F052"/>') + text("男　") + box(0, "<w:t>☐</w:t>") + text("女"),
  text("姓名：") + hint,
];

const fill = (...operations: WordOperation[]) => change(FORM.map((line) => `<w:p>${line}</w:p>`).join(""), operations);

function change(body: string, operations: WordOperation[]) {
  const document = openDocument(zipOf(wordParts(body)));
  const told = changeDocument(document, operations);
  const bytes = document.file.save();
  expectWhole(bytes);
  const shown = readDocument(openDocument(bytes), "a.docx");
  return { told, lines: shown.split("\n").slice(2), xml: document.file.text(document.file.main) };
}

test("a form is filled in as if a person had clicked on its boxes and lists", () => {
  const { lines, xml } = fill(
    { op: "replace", find: "☐ 工位", with: "☑ 工位" },
    { op: "replace", find: "请选择", with: "工程部" },
    { op: "text", block: 3, with: "☐男　☑女" },
    { op: "replace", find: "单击此处输入", with: "周敏" },
  );
  expect(lines).toEqual(["[1] ☑ 工位　☐ 电脑", "[2] 部门：工程部", "[3] ☐男　☑女", "[4] 姓名：周敏"]);
  // They can still be clicked on.
  expect(xml.match(/<w:ffData>|<w14:checkbox>/g)).toHaveLength(5);
  expect(xml).not.toMatch(/showingPlcHdr|rStyle/);
});

test("boxes and lists make way for other words", () => {
  const { lines } = fill(
    { op: "text", block: 1, with: "都不要" },
    { op: "text", block: 2, with: "部门：人事部" },
    { op: "text", block: 3, with: "女" },
  );
  expect(lines.slice(0, 3)).toEqual(["[1] 都不要", "[2] 部门：人事部", "[3] 女"]);
});

test("words that can't be chosen from their list are told", () => {
  const items = ["简易征收备案", "注销备案"]
    .map((word) => `<w:listItem w:displayText="${word}" w:value="1"/>`)
    .join("");
  const list = `<w:p>${control(`<w:showingPlcHdr/><w:dropDownList>${items}</w:dropDownList>`, text("选择一项。"))}</w:p>`;
  const line = list.replace("</w:p>", `<w:r><w:tab/></w:r>${text("日期：")}</w:p>`);
  const { told, lines } = change(list + list + line, [
    { op: "text", block: 1, with: "简易计税备案" },
    { op: "text", block: 2, with: "注销备案" },
    { op: "text", block: 3, with: "注销备案\t日期：5月1日" },
  ]);
  expect(lines).toEqual(["[1] 简易计税备案", "[2] 注销备案", "[3] 注销备案\t日期：5月1日"]);
  expect(told.slice(3)).toEqual([
    "注意：下拉列表里没有“简易计税备案”（能选的是 简易征收备案、注销备案）。改成能选的；都不合适就问用户",
  ]);
});

test("a tick in a control around its whole paragraph is an ordinary sign", () => {
  const line = `<w:p>${run('<w:sym w:font="Wingdings 2" w:char="F052"/>')}${text("同意")}</w:p>`;
  const { lines } = change(control("<w14:checkbox/>", line), [{ op: "text", block: 1, with: "☐不同意" }]);
  expect(lines).toEqual(["[1] ☐不同意"]);
});
