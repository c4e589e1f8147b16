// Shows a deck as text, with the numbers by which its slides and shapes can be changed.
import { basename } from "node:path";
import type { Deck, Shape, Slide } from "@velmora/documents/slides/deck.ts";
import {
  asideLines,
  commonTexts,
  isHidden,
  shapeChart,
  shapeDiagram,
  shapeLines,
  tableTexts,
} from "@velmora/documents/slides/reader.ts";
import { attribute, descendants } from "@velmora/documents/xml.ts";
import { answerRoom } from "../shared/answer-room.ts";
import type { NumberRange } from "../shared/ranges.ts";

export function readDeck(deck: Deck, name: string, range?: NumberRange): string {
  const { slides } = deck;
  const lines = [`${basename(name)}：${slides.length} 页。方括号里是形状编号。`];
  const texts = commonTexts(deck);
  if (texts.length > 0) lines.push(`版式里每页重复的文字（用 replace 修改）：${texts.join("；")}`);
  const fits = answerRoom();
  fits(lines.join("\n"));
  const start = lines.length;
  for (const [index, slide] of slides.entries()) {
    const number = index + 1;
    if (number < (range?.from ?? 1) || number > (range?.to ?? slides.length)) continue;
    const text = `\n${showSlide(deck, slide, number)}`;
    if (!fits(text, lines.length === start)) {
      lines.push(`\n……用 --slides ${number}-${slides.length} 继续读。`);
      break;
    }
    lines.push(text);
  }
  return lines.join("\n");
}

function showSlide(deck: Deck, slide: Slide, number: number): string {
  const hidden = isHidden(deck, slide) ? "（隐藏）" : "";
  const shapes = slide.shapes.map((shape, index) => `[${index + 1}] ${showShape(deck, slide, shape)}`);
  return [`=== 第 ${number} 页${hidden} ===`, ...shapes, ...asideLines(deck, slide)].join("\n");
}

function showShape(deck: Deck, slide: Slide, shape: Shape): string {
  const { kind, label, element } = shape;
  switch (kind) {
    case "text": {
      const text = shapeLines(shape)
        .map((line) => "  ".repeat(line.level) + line.text)
        .join("\n    ");
      return `${label}：${text.trim() ? text : "（空）"}`;
    }
    case "table": {
      const rows = tableTexts(shape).map((cells, index) => `    ${index + 1} | ${cells.join(" | ")} |`);
      return [`表格，${rows.length} 行`, ...rows].join("\n");
    }
    case "picture": {
      const description = attribute(descendants(element, "p:cNvPr")[0], "descr");
      return `图片 ${label}${description ? `（${description}）` : ""}`;
    }
    case "chart": {
      const text = shapeChart(deck, slide, shape);
      return `图表${text && `：${text}`}`;
    }
    default:
      return [`${label}（SmartArt 或嵌入对象）`, ...shapeDiagram(deck, slide, shape)].join("\n    ");
  }
}
