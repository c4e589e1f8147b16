import { PDFDocument } from "@cantoo/pdf-lib";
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
