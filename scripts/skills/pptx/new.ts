// Makes a deck from a Markdown draft. All slides share one look; titles and texts are real placeholders, so the deck can be
// restyled in PowerPoint.
import type { Table } from "mdast";
import PptxGenJS from "pptxgenjs";
import { COLORS } from "../shared/design.ts";
import { parseDraft, plainText } from "../shared/draft.ts";
import { fitPicture, readPicture } from "../shared/pictures.ts";
import { alignColumns, shareWidth } from "../shared/table-columns.ts";
import { addChart } from "./chart.ts";
import { finishDeck } from "./finish.ts";
import { defineMasters, PAGE } from "./masters.ts";
import { type SlideDraft, splitSlides } from "./slides.ts";
import { type Box, fitTexts, runsOf } from "./text.ts";

const SETTINGS = ["title", "author", "date"];
const TEXT_SIZES = [22, 20, 18, 16, 14];
const CARD_SIZES = [20, 18, 16, 14, 12];
const CAPTION_HEIGHT = 0.4;
/** A picture's own size counts 96 pixels an inch; slides are looked at from afar. */
const LARGEST_PIXEL = 1 / 72;

export interface Deck {
  bytes: Uint8Array;
  slides: number;
  /** What may look crowded. */
  warnings: string[];
}

export async function makeDeck(source: string, file: string): Promise<Deck> {
  const draft = parseDraft(source, SETTINGS);
  const slides = splitSlides(draft);
  const { title = slides[0]!.title, author, date } = draft.settings;
  const deck = new PptxGenJS();
  deck.layout = "LAYOUT_WIDE";
  deck.title = title;
  deck.author = author || "Velmora";
  defineMasters(deck, title);
  const warnings: string[] = [];

  for (const [index, content] of slides.entries()) {
    const warn = (text: string) => warnings.push(`第 ${index + 1} 页${text}`);
    const isBare = !content.table && !content.chart && content.pictures.length === 0 && content.cards.length === 0;
    const words = content.texts.map(plainText).join("\n");
    let slide: PptxGenJS.Slide;
    if (index === 0 && isBare && !content.texts.some(({ type }) => type === "list")) {
      slide = deck.addSlide({ masterName: "封面" });
      slide.addText(content.title, { placeholder: "title" });
      slide.addText(words || " ", { placeholder: "subtitle" });
      slide.addText([author, date].filter(Boolean).join("　·　") || " ", { placeholder: "details" });
    } else if (isBare && content.texts.every(({ type }) => type === "paragraph") && words.length <= 40) {
      slide = deck.addSlide({ masterName: "章节" });
      slide.addText(content.title, { placeholder: "title" });
      slide.addText(words || " ", { placeholder: "subtitle" });
    } else {
      slide = addContent(deck, content, file, warn);
    }
    if (content.notes) slide.addNotes(content.notes);
  }
  const bytes = (await deck.write({ outputType: "uint8array" })) as Uint8Array;
  return { bytes: finishDeck(bytes), slides: slides.length, warnings };
}

function addContent(deck: PptxGenJS, content: SlideDraft, file: string, warn: (text: string) => void): PptxGenJS.Slide {
  const { texts, cards, pictures, table, chart } = content;
  const hasFigure = Boolean(table || chart || pictures.length > 0);
  const slide = deck.addSlide({ masterName: hasFigure || cards.length > 0 ? "图表" : "正文" });
  slide.addText(content.title, { placeholder: "title" });

  const putTexts = (
    nodes: SlideDraft["texts"],
    box: Box,
    sizes: readonly number[],
    look: PptxGenJS.TextPropsOptions = {},
  ) => {
    const { text, fits } = fitTexts(nodes, box, sizes);
    if (!fits) warn("文字太多，可能超出边框。删减或拆成两页");
    slide.addText(text, { ...box, ...TEXT_LOOK, ...look });
  };

  if (!hasFigure && cards.length === 0) {
    putTexts(texts, PAGE.body, TEXT_SIZES, { placeholder: "body" });
    return slide;
  }
  let rest = PAGE.body;
  if (texts.length > 0 && (table || cards.length > 0)) {
    const lead = { ...rest, h: 0.5 + 0.35 * Math.min(texts.length, 3) };
    putTexts(texts, lead, CARD_SIZES);
    rest = { ...rest, y: rest.y + lead.h, h: rest.h - lead.h };
  } else if (texts.length > 0) {
    const width = rest.w * 0.42;
    putTexts(texts, { ...rest, w: width }, TEXT_SIZES);
    rest = { ...rest, x: rest.x + width + 0.4, w: rest.w - width - 0.4 };
  }
  if (table) putTable(slide, table, rest, warn);
  if (chart) addChart(deck, slide, chart, rest);
  if (cards.length > 0) putCards(deck, slide, cards, rest, putTexts);
  for (const [index, image] of pictures.entries()) {
    const width = (rest.w - 0.3 * (pictures.length - 1)) / pictures.length;
    putPicture(slide, image, file, { ...rest, x: rest.x + index * (width + 0.3), w: width });
  }
  return slide;
}

const TEXT_LOOK: PptxGenJS.TextPropsOptions = { color: COLORS.ink, valign: "top", margin: 4 };

type PutTexts = (
  nodes: SlideDraft["texts"],
  box: Box,
  sizes: readonly number[],
  look?: PptxGenJS.TextPropsOptions,
) => void;

function putCards(
  deck: PptxGenJS,
  slide: PptxGenJS.Slide,
  cards: SlideDraft["cards"],
  box: Box,
  putTexts: PutTexts,
): void {
  const width = (box.w - 0.3 * (cards.length - 1)) / cards.length;
  const inner = { ...box, y: box.y + 0.85, w: width - 0.4, h: box.h - 1.05 };
  // Short texts don't float in high cards.
  const needed = Math.max(...cards.map(({ texts }) => fitTexts(texts, inner, CARD_SIZES).height));
  const height = Math.min(box.h, Math.max(needed + 1.3, 2.4));
  for (const [index, { title, texts }] of cards.entries()) {
    const card = { x: box.x + index * (width + 0.3), y: box.y, w: width };
    slide.addShape(deck.ShapeType.rect, { ...card, h: height, fill: { color: COLORS.soft } });
    slide.addShape(deck.ShapeType.rect, { ...card, h: 0.06, fill: { color: COLORS.accent } });
    const heading = { x: card.x + 0.2, y: card.y + 0.22, w: inner.w, h: 0.5 };
    slide.addText(title, { ...heading, ...TEXT_LOOK, fontSize: 20, bold: true, color: COLORS.accent });
    if (texts.length > 0) putTexts(texts, { ...inner, x: heading.x }, CARD_SIZES);
  }
}

function putPicture(
  slide: PptxGenJS.Slide,
  { url, alt }: SlideDraft["pictures"][number],
  file: string,
  box: Box,
): void {
  const picture = readPicture(url, file);
  const room = alt ? { ...box, h: box.h - CAPTION_HEIGHT } : box;
  const size = fitPicture(picture, { width: room.w, height: room.h }, LARGEST_PIXEL);
  slide.addImage({
    data: `image/${picture.type === "jpg" ? "jpeg" : picture.type};base64,${Buffer.from(picture.bytes).toString("base64")}`,
    x: room.x + (room.w - size.width) / 2,
    y: room.y + (room.h - size.height) / 2,
    w: size.width,
    h: size.height,
    rotate: picture.turn,
    altText: alt ?? "",
  });
  if (!alt) return;
  const bottom = room.y + (room.h + (picture.turn % 180 ? size.width : size.height)) / 2;
  const caption = { x: box.x, y: bottom + 0.05, w: box.w, h: CAPTION_HEIGHT - 0.05 };
  slide.addText(alt, { ...caption, ...TEXT_LOOK, fontSize: 12, color: COLORS.muted, align: "center" });
}

function putTable(
  slide: PptxGenJS.Slide,
  { children: rows, align }: Table,
  box: Box,
  warn: (text: string) => void,
): void {
  const texts = rows.map((row) => row.children.map(plainText));
  const widths = shareWidth(texts, box.w);
  const alignments = alignColumns(texts, align);
  const size = rows.length <= 7 ? 16 : rows.length <= 10 ? 14 : 12;
  const height = Math.min(box.h / rows.length, 0.56);
  if (height < 0.34) warn(`的表格有 ${rows.length} 行，一页放不下。拆成两页或只留重点`);
  const line = { type: "solid", pt: 0.75, color: COLORS.line } as const;
  const none = { type: "none" } as const;
  const cells = rows.map((row, index) =>
    alignments.map((alignment, column) => ({
      text: runsOf(row.children[column]?.children ?? []),
      options: {
        align: alignment,
        valign: "middle" as const,
        fontSize: size,
        bold: index === 0,
        color: index === 0 ? "FFFFFF" : COLORS.ink,
        fill: { color: index === 0 ? COLORS.accent : "FFFFFF" },
        border: [none, none, line, none] as [typeof none, typeof none, typeof line, typeof none],
        margin: [0.04, 0.12, 0.04, 0.12] as [number, number, number, number],
      },
    })),
  );
  slide.addTable(cells as unknown as PptxGenJS.TableRow[], {
    x: box.x,
    y: box.y,
    w: box.w,
    colW: widths,
    rowH: rows.map(() => height),
  });
}
