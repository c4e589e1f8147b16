// Shows a Word document as text with block numbers, by which it can then be changed.
import { basename } from "node:path";
import {
  headingLevel,
  listBlocks,
  listPictures,
  paragraphStyle,
  rowCells,
  tableRows,
  type WordDocument,
} from "@velmora/documents/word/document.ts";
import { listMarks } from "@velmora/documents/word/marks.ts";
import { belongsToAbove, SAME_AS_ABOVE } from "@velmora/documents/word/merged-cells.ts";
import { readNumbers } from "@velmora/documents/word/numbering.ts";
import {
  attribute,
  childElements,
  closest,
  descendants,
  type Element,
  isElement,
  type Node,
} from "@velmora/documents/xml.ts";
import { LONGEST_ANSWER } from "../shared/commands.ts";

/** Texts that are no part of the body, by the kind of their part. */
const SIDE_TEXTS: [kind: string, label: string][] = [
  ["header", "页眉"],
  ["footer", "页脚"],
  ["footnotes", "脚注"],
  ["endnotes", "尾注"],
  ["comments", "批注"],
];

export interface BlockRange {
  from: number;
  to: number;
}

export function readDocument(document: WordDocument, name: string, range?: BlockRange): string {
  const { blocks, file } = document;
  const numberOf = readNumbers(file, document.findStyle);
  const marks = listMarks(document);
  const show = (node: Element) => showBlock(node);

  function showBlock(block: Element): string {
    return isElement(block, "w:tbl") ? showTable(block) : showParagraph(block);
  }

  function showParagraph(paragraph: Element): string {
    const number = numberOf(paragraph, paragraphStyle(document, paragraph));
    const level = headingLevel(document, paragraph);
    const text = showText(paragraph).trim();
    const mark = level === undefined || !text ? "" : `${"#".repeat(Math.max(level, 1))} `;
    return mark + [number, text].filter(Boolean).join(" ");
  }

  function showTable(table: Element): string {
    const rows = tableRows(table).map((row) => rowCells(row).map(showCell));
    const lines = rows.map((cells, index) => `  ${index + 1} | ${cells.join(" | ")} |`);
    return [`表格，${rows.length} 行 × ${Math.max(0, ...rows.map(({ length }) => length))} 列`, ...lines].join("\n");
  }

  function showCell(cell: Element): string {
    if (belongsToAbove(cell)) return SAME_AS_ABOVE;
    return listBlocks(cell).map(show).filter(Boolean).join(" / ").replaceAll("\n", " ");
  }

  function showText(node: Node): string {
    return childElements(node)
      .map((part) => {
        const mark = marks.get(part);
        if (mark) return mark;
        if (isElement(part, "w:t")) return part.textContent ?? "";
        if (isElement(part, "w:tab")) return closest(part, "w:pPr") ? "" : "\t";
        if (isElement(part, "w:br") || isElement(part, "w:cr")) return attribute(part, "w:type") === "page" ? "" : "\n";
        if (isElement(part, "w:noBreakHyphen")) return "-";
        // Deleted while changes were tracked, and copies for old programs.
        if (isElement(part, "w:del") || isElement(part, "w:moveFrom") || isElement(part, "mc:Fallback")) return "";
        if (isElement(part, "c:chart")) return "[图表]";
        if (isElement(part, "w:txbxContent")) return `[文本框：${listBlocks(part).map(show).join(" / ")}]`;
        return isElement(part, "w:pPr") || isElement(part, "w:rPr") ? "" : showText(part);
      })
      .join("");
  }

  const sideTexts = SIDE_TEXTS.flatMap(([kind, label]) =>
    file
      .relations(file.main)
      .filter((relation) => relation.kind === kind && file.has(relation.target))
      .flatMap(({ target }) => showSideText(target, kind, label)),
  );

  function showSideText(part: string, kind: string, label: string): string[] {
    const root = file.xml(part).documentElement!;
    if (kind === "header" || kind === "footer") {
      const text = listBlocks(root).map(show).filter(Boolean).join(" / ");
      return text ? [`${label}：${text}`] : [];
    }
    const notes = childElements(root).map((note) => [attribute(note, "w:id"), note] as const);
    const byMark = [...marks].map(([node, mark]) => [mark.slice(1, -1), attribute(node, "w:id")] as const);
    const listed =
      kind === "comments"
        ? notes.map(([id, note]) => [`${label}${id}`, note] as const)
        : byMark
            .filter(([name]) => name.startsWith(label))
            .map(([name, id]) => [name, new Map(notes).get(id)] as const);
    return listed.flatMap(([name, note]) => {
      const text = listBlocks(note).map(show).filter(Boolean).join(" / ");
      const author = attribute(note, "w:author");
      return text ? [`${name}${author ? `（${author}）` : ""}：${text}`] : [];
    });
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
  const changes = descendants(file.xml(file.main), "w:ins").length + descendants(file.xml(file.main), "w:del").length;
  const notice = changes ? [`有 ${changes} 处未接受的修订；这里按接受后的样子显示。`] : [];
  return [summary, ...notice, "", ...shown, ...(sideTexts.length && !range ? ["", ...sideTexts] : [])].join("\n");
}
