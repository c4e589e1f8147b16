// Whole pages of PDFs: put together, taken apart, turned.
import { degrees, PDFDocument } from "@cantoo/pdf-lib";
import { explainPdfError } from "@velmora/documents/pdf/pages.ts";
import { Problem } from "../shared/commands.ts";
import { readBytes } from "../shared/files.ts";
import { readNumbers } from "../shared/ranges.ts";

export async function loadPages(file: string): Promise<PDFDocument> {
  try {
    return await PDFDocument.load(readBytes(file), { updateMetadata: false });
  } catch (error) {
    throw explainPdfError(error, file);
  }
}

/** Each source is a file, or a file and its pages: "合同.pdf:1-3,8". */
export async function mergePages(sources: readonly string[]): Promise<{ bytes: Uint8Array; count: number }> {
  const merged = await PDFDocument.create();
  for (const source of sources) {
    const [, file = source, pages] = /^(.*\.pdf):([\d,，-]+)$/i.exec(source) ?? [];
    const document = await loadPages(file);
    const wanted = pages ? readNumbers(pages, document.getPageCount(), "页") : undefined;
    await appendPages(merged, document, wanted);
  }
  return { bytes: await merged.save(), count: merged.getPageCount() };
}

/** `parts` are lists of pages, separated by "/". Without them, each page becomes a file. */
export async function splitPages(file: string, parts?: string): Promise<{ name: string; bytes: Uint8Array }[]> {
  const document = await loadPages(file);
  const count = document.getPageCount();
  const lists = parts?.split("/") ?? Array.from({ length: count }, (_, index) => String(index + 1));
  return Promise.all(
    lists.map(async (list) => {
      const part = await PDFDocument.create();
      await appendPages(part, document, readNumbers(list, count, "页"));
      return { name: `第${list.replace(/[\s，]/g, ",")}页.pdf`, bytes: await part.save() };
    }),
  );
}

async function appendPages(target: PDFDocument, source: PDFDocument, pages?: readonly number[]): Promise<void> {
  const indexes = pages?.map((page) => page - 1) ?? source.getPageIndices();
  for (const page of await target.copyPages(source, indexes)) target.addPage(page);
}

/** Rotates pages clockwise, in addition to their present rotation. */
export async function rotatePages(
  file: string,
  angle: number,
  pages?: string,
): Promise<{ bytes: Uint8Array; count: number }> {
  if (![90, 180, 270, -90].includes(angle)) throw new Problem("--angle 只能是 90、180、270 或 -90（顺时针为正）。");
  const document = await loadPages(file);
  const wanted = pages
    ? readNumbers(pages, document.getPageCount(), "页")
    : document.getPageIndices().map((index) => index + 1);
  for (const number of wanted) {
    const page = document.getPage(number - 1);
    page.setRotation(degrees((page.getRotation().angle + angle + 360) % 360));
  }
  return { bytes: await document.save(), count: wanted.length };
}
