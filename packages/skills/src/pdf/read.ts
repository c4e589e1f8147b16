// Shows the text of a PDF page by page, as its lines stand on the page.
import { basename } from "node:path";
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
    const text = layOut(items.filter((item) => "str" in item));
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

interface TextItem {
  str: string;
  width: number;
  /** The last four: the letters' slant and size, and where they begin. */
  transform: number[];
}

/** Texts of one height form a line. Wide gaps part the columns of a table. */
function layOut(items: readonly TextItem[]): string {
  let text = "";
  let lineY = Number.NaN;
  let lineEnd = 0;
  for (const { str, width, transform } of items) {
    if (!str.trim()) continue;
    const [, , slant = 0, height = 0, x = 0, y = 0] = transform;
    const size = Math.hypot(slant, height) || 10;
    const gap = x - lineEnd;
    if (Math.abs(y - lineY) < size * 0.5 && gap > -size) {
      text += gap > size * 1.5 ? "\t" : gap > size * 0.15 ? " " : "";
    } else if (text) text += "\n";
    text += str;
    lineY = y;
    lineEnd = x + width;
  }
  return toCharacters(text).trim();
}

/** Simplified forms among the radicals, which Unicode doesn't lead back to their characters. */
const RADICALS =
  "⺠民⺟母⻁虎⻄西⻅见⻆角⻉贝⻋车⻐钅⻑長⻓长⻔门⻘青⻙韦⻚页⻛风⻜飞⻝食⻢马⻣骨⻤鬼⻥鱼⻦鸟⻨麦⻩黄⻬齐⻮齿⻰龙⻳龟";

/** Some programs write "⼀" and "⻓", the signs for radicals, where "一" and "长" are meant. Nobody would find these. */
function toCharacters(text: string): string {
  return text.replace(/[\u2e80-\u2fdf]/g, (radical) => {
    const at = RADICALS.indexOf(radical);
    return at >= 0 && at % 2 === 0 ? RADICALS[at + 1]! : radical.normalize("NFKC");
  });
}
