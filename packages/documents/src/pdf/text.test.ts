import { degrees, PDFDocument, rgb } from "@cantoo/pdf-lib";
import { expect, test, vi } from "vitest";
import { pdfOf } from "../../../../src/main/lib/files/test-documents.ts";
import { openPdf, pdfText } from "./text.ts";

vi.mock("node:path", async (original) => ({ ...(await original<object>()), sep: "\\" }));

test("a PDF can be opened on a system whose paths contain backslashes", async () => {
  const pdf = await openPdf(pdfOf([["text"]]));
  expect(pdf.numPages).toBe(1);
  await pdf.loadingTask.destroy();
});

test("the content of form fields comes after their names, and an unreadable page is reported", async () => {
  const document = await PDFDocument.create();
  const [form, page] = [document.getForm(), document.addPage()];
  const field = (name: string, y: number) => {
    page.drawText(name, { x: 50, y, size: 12 });
    return { x: 120, y: y - 4, width: 100, height: 18 };
  };
  const name = form.createTextField("name");
  name.setText("Li Ming");
  name.addToPage(page, field("Name:", 700));
  for (const [index, label] of ["Yes", "No"].entries()) {
    const box = form.createCheckBox(label);
    box.addToPage(page, { ...field(label, 600 - index * 50), width: 12, height: 12 });
    if (label === "Yes") box.check();
  }
  expect((await pdfText(await document.save())).replaceAll("\t", " ")).toBe("Name: Li Ming\nYes ☑\nNo ☐");
  expect(await pdfText(pdfOf([["\ue001\ue002\ue003"], ["蘹䗼"], ["text"]]))).toBe(
    "[第 1 页的文字是乱码，要看图才能读]\n\n[第 2 页的文字是乱码，要看图才能读]\n\n=== 第 3 页 ===\ntext",
  );
});

test("a comment is read whose window has no place, and a list that can't be read costs no text", async () => {
  const content = "BT /F 10 Tf 10 80 Td (Net sales) Tj ET";
  const objects = [
    "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[8 0 R]>>>>",
    "<</Type/Pages/Kids[3 0 R]/Count 1>>",
    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Resources<</Font<</F 4 0 R>>>>/Contents 5 0 R/Annots[6 0 R 7 0 R 8 0 R]>>",
    "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
    `<</Length ${content.length}>>stream\n${content}\nendstream`,
    "<</Subtype/Text/Rect[10 70 30 90]/Contents(Check this)/T(Li)/Popup 7 0 R>>",
    "<</Subtype/Popup/Parent 6 0 R>>",
    "<</Subtype/Widget/FT/Ch/T(list)/Rect[10 10 90 30]/Opt[[(1) 7]]>>",
  ];
  expect(await pdfText(fileOf(objects))).toBe("Net sales\n批注（Li，靠近“Net sales”）：Check this");
});

test("texts in the same frame are a cell, also where they nearly touch the next one", async () => {
  const document = await PDFDocument.create();
  const page = document.addPage();
  const write = (text: string, x: number, y: number) => page.drawText(text, { x, y, size: 10 });
  const draw = (x: number, y: number, width: number, height: number) =>
    page.drawRectangle({ x, y, width, height, borderWidth: 1, borderColor: rgb(0, 0, 0) });
  for (const [y, height] of [
    [700, 15],
    [660, 40],
    [600, 15],
  ] as const) {
    draw(50, y, 60, height);
    draw(110, y, 60, height);
  }
  write("Name", 52, 704);
  write("Price", 112, 704);
  // The price stands at the bottom of its row, and was written before the name.
  write("35", 112, 664);
  write("Prices from March", 52, 630);
  write("12345678901", 48, 604);
  write("Tap", 110.5, 604);
  for (const [index, text] of ["Stainless", "steel", "pipe"].entries()) write(text, 52, 690 - index * 13);
  expect(await pdfText(await document.save())).toBe(
    "Name\tPrice\nStainless steel pipe\t35\nPrices from March\n12345678901\tTap",
  );
});

test("a table without lines keeps the rows that the document's structure names", async () => {
  // Each text belongs to a cell, which has the number of its row. The price stands at the bottom of the first row.
  const texts = [
    ["35", 100, 180, 1, 2],
    ["Tap of", 10, 192, 1, 1],
    ["steel", 10, 180, 1, 1],
    ["Pipe", 10, 168, 2, 3],
    ["8", 100, 168, 2, 4],
  ] as const;
  const content = texts.map(
    ([text, x, y], mark) => `/P <</MCID ${mark}>> BDC BT /F 10 Tf ${x} ${y} Td (${text}) Tj ET EMC`,
  );
  const cell = (number: number, row: number) => {
    const marks = texts.flatMap((text, mark) => (text[4] === number ? [mark] : []));
    return `<</S/TD/P ${row + 7} 0 R/Pg 3 0 R/K[${marks.join(" ")}]>>`;
  };
  const objects = [
    "<</Type/Catalog/Pages 2 0 R/MarkInfo<</Marked true>>/StructTreeRoot 6 0 R>>",
    "<</Type/Pages/Kids[3 0 R]/Count 1>>",
    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Resources<</Font<</F 4 0 R>>>>/Contents 5 0 R/StructParents 0>>",
    "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
    `<</Length ${content.join("\n").length}>>stream\n${content.join("\n")}\nendstream`,
    `<</Type/StructTreeRoot/K 7 0 R/ParentTree<</Nums[0[${texts.map((text) => `${text[4] + 9} 0 R`).join(" ")}]]>>>>`,
    "<</S/Table/P 6 0 R/K[8 0 R 9 0 R]>>",
    "<</S/TR/P 7 0 R/K[10 0 R 11 0 R]>>",
    "<</S/TR/P 7 0 R/K[12 0 R 13 0 R]>>",
    ...[cell(1, 1), cell(2, 1), cell(3, 2), cell(4, 2)],
  ];
  expect(await pdfText(fileOf(objects))).toBe("Tap of steel\t35\nPipe\t8");
});

const fileOf = (objects: string[]) =>
  Buffer.from(
    `%PDF-1.7\n${objects.map((object, index) => `${index + 1} 0 obj${object} endobj`).join("\n")}\ntrailer<</Root 1 0 R>>`,
  );

test("a letter of a symbol font is the tick that people see", async () => {
  const content = "BT /T 10 Tf 10 80 Td <FE> Tj /F 10 Tf (Cash ) Tj /T 10 Tf <A8> Tj /F 10 Tf (Card) Tj ET";
  const fonts = "/F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/T<</Type/Font/Subtype/TrueType/BaseFont/Wingdings>>";
  const objects = [
    "<</Type/Catalog/Pages 2 0 R>>",
    "<</Type/Pages/Kids[3 0 R]/Count 1>>",
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Resources<</Font<<${fonts}>>>>/Contents 4 0 R>>`,
    `<</Length ${content.length}>>stream\n${content}\nendstream`,
  ];
  expect(await pdfText(fileOf(objects))).toBe("☑Cash ☐Card");
});

test("a page is read as people see it: turned, with its fields, and with a watermark behind the other texts", async () => {
  const document = await PDFDocument.create();
  const page = document.addPage([300, 200]);
  page.setRotation(degrees(90));
  // On the turned page, a text runs up, and the next line stands on its right.
  const write = (text: string, along: number, line: number, turn = 90) =>
    page.drawText(text, { x: line * 20, y: along, size: 10, rotate: degrees(turn) });
  write("Internal copy", 20, 1, 135);
  for (const [index, row] of [
    ["Item", "Price"],
    ["Pipe", "8"],
    ["Tap", "35"],
  ].entries())
    for (const [column, text] of row.entries()) write(text, 10 + column * 60, index + 1);
  // Some programs write a sign of another font after the text on its right, which may end with a raised one.
  write("cash", 22, 5);
  write("2", 43.5, 4.8);
  write("X", 10, 5);
  write("Name:", 10, 6);
  const name = document.getForm().createTextField("name");
  name.setText("Li Ming");
  name.addToPage(page, { x: 122, y: 50, width: 80, height: 14, rotate: degrees(90) });
  expect(await pdfText(await document.save())).toBe(
    "Item\tPrice\nPipe\t8\nTap\t35\nX cash2\nName: Li Ming\nInternal copy",
  );
});
