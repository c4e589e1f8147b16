// Makes a Word document from a Markdown draft. Its looks are real styles, so that people can go on working with it in Word.
import { Document, Footer, Header, Packer, PageNumber, Paragraph, TableOfContents, TextRun } from "docx";
import { estimatePageNumbers } from "docx/layout";
import { COLORS } from "../shared/design.ts";
import { DOCUMENT_SETTINGS, type Draft, isOn, parseDraft, plainText } from "../shared/draft.ts";
import { createBlocks, pageBreak } from "./blocks.ts";
import { placeChartNames } from "./chart.ts";
import { NUMBERING, STYLES, TABLE_STYLES } from "./styles.ts";

/** In twentieths of a point: A4, and margins that leave about 40 Chinese characters in a line. */
const PAGE = { width: 11906, height: 16838, side: 1440, top: 1500, bottom: 1360 };

/** `file` is where the draft comes from, for the pictures that it names; `warn` is told what may look bad. */
export async function makeDocument(
  text: string,
  file: string,
  warn: (text: string) => void = () => {},
): Promise<Uint8Array> {
  const { settings, content } = takeTitle(parseDraft(text, DOCUMENT_SETTINGS));
  const isLandscape = isOn(settings.landscape);
  const width = (isLandscape ? PAGE.height : PAGE.width) - 2 * PAGE.side;
  const { blocks, footnotes } = createBlocks(content, { file, width, height: 11000, warn });
  const { title } = settings;

  const document = new Document({
    title,
    creator: settings.author || "Velmora",
    styles: STYLES,
    externalStyles: TABLE_STYLES,
    numbering: NUMBERING,
    footnotes,
    pageNumbers: estimatePageNumbers,
    sections: [
      {
        properties: {
          titlePage: isOn(settings.cover),
          page: {
            size: { width: PAGE.width, height: PAGE.height, orientation: isLandscape ? "landscape" : "portrait" },
            margin: { left: PAGE.side, right: PAGE.side, top: PAGE.top, bottom: PAGE.bottom, header: 800, footer: 700 },
          },
        },
        headers: { default: new Header({ children: header(settings.header ?? title ?? "") }) },
        footers: { default: new Footer({ children: [footer()] }) },
        children: [...opening(settings), ...blocks],
      },
    ],
  });
  return placeChartNames(new Uint8Array(await Packer.toBuffer(document)));
}

/** The draft's only top heading is its title. The others then move up a level. */
function takeTitle({ settings, content }: Draft): Draft {
  const headings = content.children.filter((node) => node.type === "heading");
  const tops = headings.filter((heading) => heading.depth === 1);
  const [first] = content.children;
  if (!settings.title && tops.length === 1 && first === tops[0]) {
    settings.title = plainText(first!);
    content.children.shift();
    headings.shift();
  }
  const lift = Math.min(...headings.map(({ depth }) => depth)) - 1;
  if (headings.length > 0) for (const heading of headings) heading.depth = (heading.depth - lift) as 1;
  return { settings, content };
}

function opening({ title, subtitle, author, date, cover, toc: contents }: Draft["settings"]) {
  const hasCover = isOn(cover);
  const details = [author, date].filter(Boolean).join("　·　");
  const paragraphs: (Paragraph | TableOfContents)[] = [];
  if (title)
    paragraphs.push(new Paragraph({ text: title, style: "Title", spacing: hasCover ? { before: 4200 } : undefined }));
  if (subtitle) paragraphs.push(new Paragraph({ text: subtitle, style: "Subtitle" }));
  if (details) paragraphs.push(new Paragraph({ text: details, style: "Details" }));
  if (isOn(contents)) {
    paragraphs.push(new Paragraph({ text: "目录", style: "ContentsTitle", pageBreakBefore: hasCover }));
    paragraphs.push(new TableOfContents("目录", { hyperlink: true, headingStyleRange: "1-3" }));
  }
  if (hasCover) paragraphs.push(pageBreak());
  return paragraphs;
}

function header(text: string): Paragraph[] {
  const run = new TextRun({ text, size: 17, color: COLORS.muted });
  return [new Paragraph({ children: [run], alignment: "right", spacing: { after: 0 } })];
}

function footer(): Paragraph {
  const run = new TextRun({
    children: [PageNumber.CURRENT, " / ", PageNumber.TOTAL_PAGES],
    size: 17,
    color: COLORS.muted,
  });
  return new Paragraph({ children: [run], alignment: "center", spacing: { after: 0 } });
}
