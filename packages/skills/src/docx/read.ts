// Shows a Word document as text with block numbers, by which it can then be changed.
import { basename } from "node:path";
import { listPictures, type WordDocument } from "@velmora/documents/word/document.ts";
import { createReader } from "@velmora/documents/word/reader.ts";
import { descendants, type Element, isElement } from "@velmora/documents/xml.ts";
import { LONGEST_ANSWER } from "../shared/commands.ts";

export interface BlockRange {
  from: number;
  to: number;
}

export function readDocument(document: WordDocument, name: string, range?: BlockRange): string {
  const { blocks, file } = document;
  const reader = createReader(document);

  function showBlock(block: Element): string {
    if (isElement(block, "w:tbl")) return showTable(reader.table(block));
    const { number, level, text } = reader.paragraph(block);
    const mark = level === undefined || !text ? "" : `${"#".repeat(Math.max(level, 1))} `;
    return mark + [number, text].filter(Boolean).join(" ");
  }

  const lines = blocks.map((block, index) => ({ number: index + 1, text: showBlock(block) }));
  const wanted = lines.filter(({ number }) => number >= (range?.from ?? 1) && number <= (range?.to ?? blocks.length));
  const shown: string[] = [];
  let length = 0;
  for (const { number, text } of wanted) {
    length += text.length;
    if (length > LONGEST_ANSWER && shown.length > 0) {
      shown.push(
        `……还有 ${wanted.at(-1)!.number - number + 1} 块，用 --blocks ${number}-${wanted.at(-1)!.number} 继续读。`,
      );
      break;
    }
    if (text) shown.push(`[${number}] ${text}`);
  }
  const summary = `${basename(name)}：${blocks.length} 块，${listPictures(document).length} 张图片。方括号里是块号，表格每行开头是行号。`;
  const sideTexts = range ? [] : reader.sideTexts();
  const changes = descendants(file.xml(file.main), "w:ins").length + descendants(file.xml(file.main), "w:del").length;
  const notice = changes ? [`有 ${changes} 处未接受的修订；这里按接受后的样子显示。`] : [];
  return [summary, ...notice, "", ...shown, ...(sideTexts.length > 0 ? ["", ...sideTexts] : [])].join("\n");
}

function showTable(rows: readonly string[][]): string {
  const lines = rows.flatMap((cells, index) => (cells.length > 0 ? [`  ${index + 1} | ${cells.join(" | ")} |`] : []));
  return [`表格，${rows.length} 行 × ${Math.max(0, ...rows.map(({ length }) => length))} 列`, ...lines].join("\n");
}
