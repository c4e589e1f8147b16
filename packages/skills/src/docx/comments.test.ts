// Comments that an agent writes beside somebody's text, and its answers to theirs.
import { openDocument } from "@velmora/documents/word/document.ts";
import { attribute, closest, descendants, remove } from "@velmora/documents/xml.ts";
import {
  CommentRangeEnd,
  CommentRangeStart,
  CommentReference,
  Document,
  InsertedTextRun,
  Packer,
  Paragraph,
  SimpleField,
  Tab,
  Table,
  TableCell,
  TableRow,
  TextRun,
} from "docx";
import { expect, test } from "vitest";
import { changeDocument, type WordOperation } from "./edit.ts";
import { change, read } from "./test-changes.ts";

const cell = (text: string) => new TableCell({ children: [new Paragraph(text)] });
/** Its comment has no id for answers, as many programs write it. */
const contract = await Packer.toBuffer(
  new Document({
    comments: { children: [{ id: 0, author: "王律师", children: [new Paragraph("太长了")] }] },
    sections: [
      {
        children: [
          new Paragraph({
            children: [
              new CommentRangeStart(0),
              new TextRun("甲方付款"),
              new CommentRangeEnd(0),
              new TextRun({ children: [new CommentReference(0)] }),
              new InsertedTextRun({
                id: 7,
                author: "李",
                date: "2026-01-01T00:00:00Z",
                text: "，期限为九十日内，逾期付息",
              }),
              new TextRun("，见第"),
              new SimpleField("REF a", "三条"),
              new TextRun("。"),
            ],
          }),
          new Table({ rows: [new TableRow({ children: [cell("水泵"), cell("三台")] })] }),
        ],
      },
    ],
  }),
);

test("comments stand beside words or a table, and don't go with a refused insertion or a renewed field", () => {
  const changed = change(
    contract,
    { op: "comment", block: 1, find: "九十日", text: "改为三十日？\n对方多为三十日。" },
    { op: "comment", block: 1, find: "三", text: "核对条号" },
    { op: "comment", block: 2, text: "缺单价" },
  );
  expect(read(changed)).toContain(
    "批注1（Velmora AI，关于“九十日”）：改为三十日？ / 对方多为三十日。\n批注2（Velmora AI，关于“三条”）：核对条号\n批注3（Velmora AI，关于“水泵 三台”）：缺单价",
  );
  const { file } = openDocument(changed);
  const body = file.xml(file.main);
  for (const passing of [...descendants(body, "w:ins"), ...descendants(body, "w:fldSimple")]) remove(passing);
  expect(descendants(body, "w:commentReference").map((mark) => attribute(mark, "w:id"))).toEqual(["0", "1", "2", "3"]);
});

test.each([
  ["按照约定，甲方应当付款，期限为九十日内，见第三条。", "甲方应当付款"],
  ["买方支付全部货款，期限为九十日内，见第三条。", "买方支付全部货款"],
  ["期限为九十日内，见第三条，甲方付款。", "甲方付款"],
])("in the paragraph %s, a comment stands at the words that it is about", (text, words) => {
  const written = change(contract, { op: "text", block: 1, with: text });
  expect(read(written)).toContain(`批注0（王律师，关于“${words}”）`);
});

test("words in one run with the mark of a comment are neither moved nor doubled", async () => {
  const parts = [
    new CommentRangeStart(0),
    new TextRun("甲方"),
    new CommentRangeEnd(0),
    new TextRun("付款，"),
    new TextRun({ children: ["九十日内", new CommentReference(0), new Tab()] }),
  ];
  const bytes = await Packer.toBuffer(
    new Document({
      comments: { children: [{ id: 0, children: [new Paragraph("太长了")] }] },
      sections: [{ children: [new Paragraph({ children: parts })] }],
    }),
  );
  expect(read(change(bytes, { op: "text", block: 1, with: "甲方付款，六十日内" }))).toContain(
    "[1] 甲方[批注0]付款，六十日内\n",
  );
});

test("an answer belongs to its comment, also where comments had no ids, and goes with it", () => {
  const answered = change(contract, { op: "comment", answer: 0, text: "已改" });
  expect(read(answered)).toContain("批注1（Velmora AI，关于“甲方付款”）：已改");
  const again = change(answered, { op: "comment", answer: 1, text: "谢谢" });
  const { file } = openDocument(again);
  const threads = file.text("word/commentsExtended.xml").matchAll(/paraId="(\w+)"(?: w15:paraIdParent="(\w+)")?/g);
  const [first, ...answers] = Array.from(threads, ([, id, parent]) => ({ id, parent }));
  expect([first?.parent, ...answers.map(({ parent }) => parent)]).toEqual([undefined, first?.id, first?.id]);
  const lines = descendants(file.xml("word/comments.xml"), "w:p").filter((line) => closest(line, "w:comment"));
  expect(lines.map((line) => attribute(line, "w14:paraId"))).toEqual([first, ...answers].map((one) => one?.id));
  expect(read(change(again, { op: "deleteComment", comment: 0 }))).not.toContain("批注");
});

test("a comment that nobody has answered goes alone", () => {
  const asked = change(contract, { op: "comment", block: 2, text: "缺单价" });
  const answered = change(asked, { op: "comment", answer: 0, text: "已改" });
  const text = read(change(answered, { op: "deleteComment", comment: 1 }));
  expect(text).toContain("王律师");
  expect(text).not.toContain("缺单价");
});

test.each<[WordOperation, string]>([
  [{ op: "comment", block: 1, find: "六十日", text: "？" }, "没有“六十日”"],
  [{ op: "comment", answer: 5, text: "？" }, "没有批注5"],
  [{ op: "comment", text: "？" }, "二者选一"],
])("%j is refused", (operation, message) => {
  expect(() => change(contract, operation)).toThrow(message);
});

test("a comment on a word isn't put on a part of another, and tells if the word stands there several times", async () => {
  const essay = new Document({ sections: [{ children: [new Paragraph("Long ago, he go home. They go, too.")] }] });
  const document = openDocument(await Packer.toBuffer(essay));
  const lines = changeDocument(document, [{ op: "comment", block: 1, find: "go", text: "went" }]);
  expect(lines.join("\n")).toContain("关于“go”（共 2 处");
  expect(read(document.file.save())).toContain("Long ago, he go[批注0] home.");
});

test("a comment on a picture is told by its block, since there are no words", async () => {
  const picture = new Document({ sections: [{ children: [new Paragraph("图象："), new Paragraph({})] }] });
  const document = openDocument(await Packer.toBuffer(picture));
  const lines = changeDocument(document, [{ op: "comment", block: 2, text: "缺单位" }]);
  expect(lines.join("\n")).toContain("，关于第 2 块");
});
