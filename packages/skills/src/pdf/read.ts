// Shows the text of a PDF page by page, as its lines stand on the page.
import { basename } from "node:path";
import { layOutPage } from "@velmora/shared/utils/pdf-lines.ts";
import type { PDFDocumentProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { LONGEST_ANSWER } from "../shared/commands.ts";
import { readNumbers } from "../shared/ranges.ts";

export async function readPages(pdf: PDFDocumentProxy, name: string, pages?: string): Promise<string> {
  const last = pdf.numPages;
  const wanted = pages ? readNumbers(pages, last, "页") : Array.from({ length: last }, (_, index) => index + 1);
  const shown = [`${basename(name)}：${last} 页`];
  const empty: number[] = [];
  let length = 0;
  for (const [index, number] of wanted.entries()) {
    const page = await pdf.getPage(number);
    const { items } = await page.getTextContent();
    page.cleanup();
    const text = layOutPage(items.filter((item) => "str" in item));
    length += text.length;
    if (length > LONGEST_ANSWER && index > 0) {
      shown.push(`……还没完，用 --pages ${number}-${wanted.at(-1)} 继续读。`);
      break;
    }
    if (text) shown.push(`=== 第 ${number} 页 ===\n${text}`);
    else empty.push(number);
  }
  if (empty.length > 0) {
    shown.push(`第 ${empty.join("、")} 页没有文字，多半是扫描件：用 pictures 取出图片，再用 read 工具看图。`);
  }
  return shown.join("\n\n");
}
