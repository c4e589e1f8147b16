// Shows the texts of a presentation, slide by slide.
import { openDeck } from "@velmora/documents/slides/deck.ts";
import { asideLines, slideLines } from "@velmora/documents/slides/reader.ts";
import { element, emptyNote, type OfficeContent, officeFrame, textElement } from "./office-html.ts";

const MAX_SLIDES = 80;

export function convertPresentation(bytes: Uint8Array, title: string): OfficeContent {
  const deck = openDeck(bytes, "read");
  const slides = deck.slides.slice(0, MAX_SLIDES).map((slide, index) => ({
    label: `幻灯片 ${index + 1}`,
    lines: [...slideLines(deck, slide), ...asideLines(deck, slide)],
  }));
  // Otherwise, people would take this for the look of their slides.
  const notices = ["这里只列出幻灯片里的文字，版面和图片请用默认应用打开查看"];
  if (deck.slides.length > MAX_SLIDES) notices.push(`仅显示前 ${MAX_SLIDES} 页幻灯片`);
  const body = slides.map(({ label, lines }) => section(label, lines)).join("");
  return {
    kind: "presentation",
    html: officeFrame("presentation", title, notices, body || emptyNote("这个 PPTX 没有可提取的文本内容")),
    text: slides.flatMap(({ label, lines }) => [label, ...lines]).join("\n"),
  };
}

function section(label: string, lines: string[]): string {
  // A company's logo often comes first.
  const heading = lines.find((line) => line !== "[图片]") ?? lines[0] ?? "（无标题）";
  const others = lines.toSpliced(lines.indexOf(heading), 1);
  const list = element("ul", others.map((line) => textElement("li", line)).join(""));
  const rest = others.length > 0 ? list : emptyNote("这页没有更多可提取文本");
  return element(
    "section",
    textElement("div", label, "office-slide-index") + textElement("h3", heading) + rest,
    "office-slide",
  );
}
