import { expect, test, vi } from "vitest";
import { pdfOf } from "../../../../src/main/lib/files/test-documents.ts";
import { openPdf } from "./text.ts";

vi.mock("node:path", async (original) => ({ ...(await original<object>()), sep: "\\" }));

test("a PDF opens where paths are written with backslashes", async () => {
  const pdf = await openPdf(pdfOf([["text"]]));
  expect(pdf.numPages).toBe(1);
  await pdf.loadingTask.destroy();
});
