// Reads the texts of a presentation, slide by slide.
import { element, emptyNote, type OfficeContent, officeFrame, textElement } from "./office-html.ts";
import { descendants, joinedText, type OfficePackage, targetOf, type XmlElement } from "./office-package.ts";

const PRESENTATION = "ppt/presentation.xml";
const MAX_SLIDES = 80;

export async function convertPresentation(deck: OfficePackage, title: string): Promise<OfficeContent> {
  const parts = await findSlides(deck);
  const slides: { label: string; lines: string[] }[] = [];
  for (const part of parts.slice(0, MAX_SLIDES)) {
    const paragraphs = (await deck.allElements(part, "p")).flatMap((outer) => [outer, ...descendants(outer, "p")]);
    const lines = paragraphs
      .filter((paragraph) => !isSlideNumber(paragraph))
      .map((paragraph) => joinedText(paragraph).trim())
      .filter(Boolean);
    slides.push({ label: `幻灯片 ${slides.length + 1}`, lines });
  }
  const notices = parts.length > MAX_SLIDES ? [`仅显示前 ${MAX_SLIDES} 页幻灯片`] : [];
  const body = slides.map(({ label, lines }) => section(label, lines)).join("");
  return {
    kind: "presentation",
    html: officeFrame("presentation", title, notices, body || emptyNote("这个 PPTX 没有可提取的文本内容")),
    text: slides.flatMap(({ label, lines }) => [label, ...lines]).join("\n"),
  };
}

const isSlideNumber = (paragraph: XmlElement) =>
  descendants(paragraph, "fld").some(({ attributes }) => attributes.type === "slidenum");

/** In the presentation's order. If that is missing, sorted by the numbers in their names. */
async function findSlides(deck: OfficePackage): Promise<string[]> {
  const relationships = await deck.relationships(PRESENTATION);
  const ids = await deck.allElements(PRESENTATION, "sldId");
  const listed = ids.flatMap((id) => targetOf(id, relationships) ?? []);
  if (listed.length > 0) return listed;
  const numberOf = (name: string) => Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1]);
  return deck.names.filter((name) => numberOf(name) >= 0).sort((a, b) => numberOf(a) - numberOf(b));
}

function section(label: string, [heading = "（无标题）", ...lines]: string[]): string {
  const list = element("ul", lines.map((line) => textElement("li", line)).join(""));
  const rest = lines.length > 0 ? list : emptyNote("这页没有更多可提取文本");
  return element(
    "section",
    textElement("div", label, "office-slide-index") + textElement("h3", heading) + rest,
    "office-slide",
  );
}
