import { PDFDocument, rgb } from "@cantoo/pdf-lib";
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
    "[第 1 页的文字是乱码，要看图才能读]\n\n[第 2 页的文字是乱码，要看图才能读]\n\ntext",
  );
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
