import zlib from "node:zlib";
import { PDFDocument, PDFName, StandardFonts } from "@cantoo/pdf-lib";
import { expect, onTestFinished, test, vi } from "vitest";

test("where Node's decoder for Brotli is unsafe, no PDF reaches it, and its text is read all the same", async () => {
  const document = await PDFDocument.create();
  const page = document.addPage();
  page.setFont(await document.embedFont(StandardFonts.Helvetica));
  const [font] = page.node.normalizedEntries().Font.keys();
  const content = zlib.brotliCompressSync(`BT ${font} 10 Tf 10 80 Td (Net sales) Tj ET`);
  const stream = document.context.stream(content, { Filter: "BrotliDecode" });
  page.node.set(PDFName.of("Contents"), document.context.register(stream));
  const pdf = await document.save();

  const { versions } = process;
  const given = globalThis.DecompressionStream;
  onTestFinished(() => {
    Object.defineProperty(process, "versions", { value: versions });
    globalThis.DecompressionStream = given;
  });
  const decoder = vi.spyOn(zlib, "createBrotliDecompress");
  const uses: number[] = [];
  for (const brotli of ["1.2.1", "1.2.0"]) {
    Object.defineProperty(process, "versions", { value: { ...versions, brotli } });
    vi.resetModules();
    const { pdfText } = await import("./text.ts");
    expect(await pdfText(pdf)).toBe("Net sales");
    uses.push(decoder.mock.calls.length);
    decoder.mockClear();
  }
  expect(uses).toEqual([1, 0]);
});
