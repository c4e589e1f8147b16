// Shows a deck as text, with the numbers by which its slides and shapes can be changed.
import { basename } from "node:path";
import { attribute, childElements, descendants, type Element, isElement } from "@velmora/documents/xml.ts";
import { LONGEST_ANSWER } from "../shared/commands.ts";
import type { NumberRange } from "../shared/ranges.ts";
import {
  chartSeries,
  type Deck,
  notesShape,
  paragraphsOf,
  repeatedTexts,
  type Shape,
  type Slide,
  tableRows,
} from "./deck.ts";

export function readDeck(deck: Deck, name: string, range?: NumberRange): string {
  const { slides } = deck;
  const lines = [`${basename(name)}：${slides.length} 页。方括号里是形状编号。`];
  const repeated = repeatedTexts(
    deck.file,
    slides.map(({ part }) => part),
  ).map((paragraph) => paragraphText(paragraph).trim());
  const texts = [...new Set(repeated)].filter(Boolean);
  if (texts.length > 0) lines.push(`版式里每页重复的文字（用 replace 修改）：${texts.join("；")}`);
  let length = 0;
  for (const [index, slide] of slides.entries()) {
    const number = index + 1;
    if (number < (range?.from ?? 1) || number > (range?.to ?? slides.length)) continue;
    const text = showSlide(deck, slide, number);
    length += text.length;
    if (length > LONGEST_ANSWER && lines.length > 1) {
      lines.push(`\n……用 --slides ${number}-${slides.length} 继续读。`);
      break;
    }
    lines.push(`\n${text}`);
  }
  return lines.join("\n");
}

function showSlide(deck: Deck, slide: Slide, number: number): string {
  const hidden = attribute(deck.file.xml(slide.part).documentElement, "show") === "0" ? "（隐藏）" : "";
  const shapes = slide.shapes.map((shape, index) => `[${index + 1}] ${showShape(deck, slide, shape)}`);
  const notes = notesShape(deck, slide);
  const words = notes ? paragraphsOf(notes).map(paragraphText).join("\n").trim() : "";
  return [`=== 第 ${number} 页${hidden} ===`, ...shapes, ...(words ? [`备注：${words}`] : [])].join("\n");
}

function showShape({ file }: Deck, { part }: Slide, { kind, label, element }: Shape): string {
  switch (kind) {
    case "text": {
      const lines = paragraphsOf(element).map((paragraph) => {
        const level = Number(attribute(childElements(paragraph, "a:pPr")[0], "lvl") ?? 0);
        return "  ".repeat(level) + paragraphText(paragraph);
      });
      const text = lines.join("\n    ");
      return `${label}：${text.trim() ? text : "（空）"}`;
    }
    case "table": {
      const rows = tableRows(element).map((cells, index) => `    ${index + 1} | ${cells.map(cellText).join(" | ")} |`);
      return [`表格，${rows.length} 行`, ...rows].join("\n");
    }
    case "picture": {
      const description = attribute(descendants(element, "p:cNvPr")[0], "descr");
      return `图片 ${label}${description ? `（${description}）` : ""}`;
    }
    case "chart": {
      const id = attribute(descendants(element, "c:chart")[0], "r:id");
      const target = file.relation(part, id)?.target;
      return `图表${target && file.has(target) ? `：${chartText(file.xml(target).documentElement!)}` : ""}`;
    }
    default:
      return `${label}（SmartArt 或嵌入对象）`;
  }
}

function paragraphText(paragraph: Element): string {
  return childElements(paragraph)
    .map((part) =>
      isElement(part, "a:br")
        ? "\n"
        : isElement(part, "a:pPr")
          ? ""
          : descendants(part, "a:t")
              .map((text) => text.textContent)
              .join(""),
    )
    .join("");
}

function cellText(cell: Element): string {
  if (attribute(cell, "hMerge") === "1" || attribute(cell, "vMerge") === "1") return "（已合并）";
  return descendants(cell, "a:p").map(paragraphText).join(" / ").replaceAll("\n", " ");
}

/** Its series, with the values that it shows. */
function chartText(chart: Element): string {
  return chartSeries(chart)
    .map(
      ({ name, labels, values }) =>
        `${name}（${values.map((value, index) => `${labels[index]} ${value}`).join("，")}）`,
    )
    .join("；");
}
