import { NAMESPACES } from "@velmora/documents/xml.ts";
import { expect, test } from "vitest";
import { relations, wordParts, workbookParts, zipOf } from "../../../../src/main/lib/files/test-documents.ts";
import { listProblems } from "./test-office-file.ts";

const word = (body: string) => zipOf(wordParts(body));

function workbook(...columns: string[]): Buffer {
  const cell = (place: string, text: string) => `<c r="${place}" t="inlineStr"><is><t>${text}</t></is></c>`;
  const names = columns.map((name, index) => `<tableColumn id="${index + 1}" name="${name}"/>`);
  return zipOf({
    "[Content_Types].xml":
      '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="xml" ContentType="application/xml"/><Default Extension="rels" ContentType="application/xml"/></Types>',
    "_rels/.rels": relations(["officeDocument", "xl/workbook.xml"]),
    ...workbookParts([`<row r="1">${cell("A1", "品名")}${cell("B1", "单价")}</row>`]),
    "xl/worksheets/_rels/0.xml.rels": relations(["table", "../tables/table1.xml"]),
    "xl/tables/table1.xml": `<table xmlns="${NAMESPACES.x}" id="1" name="表" displayName="表" ref="A1:B2"><tableColumns count="2">${names.join("")}</tableColumns></table>`,
  });
}

test.each([
  ["elements in another order", word("<w:p><w:pPr><w:jc/><w:spacing/></w:pPr></w:p>"), "order jc spacing"],
  ["a table without columns", word("<w:tbl><w:tblPr/></w:tbl>"), "lacks its tblGrid"],
  [
    "a drawing that is gone",
    word(`<w:p><w:r><mc:AlternateContent xmlns:mc="${NAMESPACES.mc}"/></w:r></w:p>`),
    "empty mc:AlternateContent",
  ],
  ["a column with another name than its cell", workbook("品名", "价格"), "has the columns 品名,价格"],
])("a file isn't whole with %s", (_, bytes, problem) => {
  expect(listProblems(bytes)).toEqual([expect.stringContaining(problem)]);
  expect(listProblems(workbook("品名", "单价"))).toEqual([]);
});
