// Makes a slide show out of a Markdown draft: one page with its look, its player and its pictures inside.
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { toHtml } from "hast-util-to-html";
import type { Image, Nodes, RootContent } from "mdast";
import { type Handler, toHast } from "mdast-util-to-hast";
import { layoutOf, type SlideDraft, splitSlides } from "../pptx/slides.ts";
import { readChart } from "../shared/chart-data.ts";
import { drawChart } from "../shared/chart-picture.ts";
import { Problem } from "../shared/commands.ts";
import { inColor, OWN_SCHEME } from "../shared/company-color.ts";
import { COLORS } from "../shared/design.ts";
import { parseDraft, plainText } from "../shared/draft.ts";
import { loadFormulaWriter } from "../shared/formulas.ts";
import { dataAddress, readPicture } from "../shared/pictures.ts";
import { alignColumns } from "../shared/table-columns.ts";

/** To their names in the style sheet. */
const THEMES: Record<string, string> = { 墨夜: "night", 纸白: "paper", 海蓝: "sea", 暖阳: "sun" };
/** For each theme, the colour of its paper, and the colours that a company's colour replaces. */
const COVER = `--accent: #${COLORS.accent}; --cover: #${COLORS.accent}; --on-cover: #fff; --mark: #fff`;
const MARK = `--accent: #${COLORS.accent}; --mark: #${COLORS.accent}`;
const THEME_COLORS: Record<string, [paper: string, look: string]> = {
  墨夜: ["1E2430", MARK],
  纸白: ["FFFFFF", MARK],
  海蓝: ["FFFFFF", `${COVER}; --panel: #${COLORS.soft}`],
  暖阳: ["FFFFFF", COVER],
};
const CLASSES = { 封面: "cover", 章节: "part", 正文: "words", 图表: "figures" };
const CHART_COLORS = [1, 2, 3, 4, 5, 6].map((number) => `var(--chart${number})`);

export interface Player {
  style: string;
  script: string;
}

/** `file` is where the draft comes from, for the pictures that it names. */
export async function makeShow(source: string, file: string, player: Player) {
  const settings = ["title", "author", "date", "theme", "color"];
  const draft = parseDraft(source, settings, await loadFormulaWriter(source));
  const slides = splitSlides(draft);
  const { title = slides[0]!.title, author, date, theme = "墨夜" } = draft.settings;
  if (!Object.hasOwn(THEMES, theme)) throw new Problem(`没有“${theme}”主题。可用：${Object.keys(THEMES).join("、")}。`);
  const [paper, look] = THEME_COLORS[theme]!;
  const ownColor = inColor(look, draft.settings.color, { ...OWN_SCHEME, paper, contrast: theme === "墨夜" ? 4.5 : 3 });
  const details = escapeMarkup([author, date].filter(Boolean).join("　·　"));

  const sections = slides.map((slide, index) => {
    const layout = layoutOf(slide, index);
    const footer = layout === "封面" ? details : `${index + 1} / ${slides.length}`;
    const isRoomy = layout !== "封面" && layout !== "章节" && isShort(slide);
    return `<section class="${CLASSES[layout]}${isRoomy ? " few" : ""}">
<h1>${escapeMarkup(slide.title).replaceAll("\n", "<br>")}</h1>
<div class="body">${bodyOf(slide, file)}</div>
<footer>${footer}</footer>
<aside>${escapeMarkup(slide.notes)}</aside>
</section>`;
  });
  const html = `<!doctype html>
<html lang="zh-CN" data-theme="${THEMES[theme]}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeMarkup(title)}</title>
<style>${player.style}${draft.settings.color ? `:root[data-theme] { ${ownColor} }` : ""}</style>
</head>
<body>
<main>
${sections.join("\n")}
</main>
<script>${player.script}</script>
</body>
</html>
`;
  return { html, slides: slides.length };
}

/** So few words stand larger, in place of in the middle of an empty page. */
const FEW = { lines: 4, letters: 22 };

function isShort({ texts, cards, pictures, table, chart }: SlideDraft): boolean {
  if (pictures.length > 0 || table || chart) return false;
  const lines = (parts: Nodes[]) =>
    parts.flatMap((part) => ("children" in part && part.type === "list" ? part.children : [part])).map(plainText);
  const longest = FEW.letters / Math.max(1, cards.length - 1);
  const columns = [lines(texts), ...cards.map((card) => lines(card.texts))];
  return columns.every((column) => column.length <= FEW.lines && column.every((line) => line.length <= longest));
}

function bodyOf({ texts, cards, pictures, table, chart }: SlideDraft, file: string): string {
  const address = ({ url }: Image) => dataAddress(readPicture(url, file));
  const image: Handler = (_state, node) => ({
    type: "element",
    tagName: "img",
    properties: { src: address(node), alt: node.alt },
    children: [],
  });
  const markup = (children: RootContent[]) => toHtml(toHast({ type: "root", children }, { handlers: { image } }));

  const parts = texts.length > 0 ? [`<div class="text">${markup(texts)}</div>`] : [];
  if (cards.length > 0) {
    const panels = cards.map(
      (card) => `<article><h2>${escapeMarkup(card.title).replaceAll("\n", "<br>")}</h2>${markup(card.texts)}</article>`,
    );
    parts.push(`<div class="cards">${panels.join("")}</div>`);
  }
  if (table) {
    const cells = table.children.map((row) => row.children.map((cell) => plainText(cell as Nodes)));
    parts.push(markup([{ ...table, align: alignColumns(cells, table.align) }]));
  }
  if (chart) {
    const frame = { width: texts.length > 0 ? 560 : 940, height: 400, colors: CHART_COLORS };
    parts.push(`<figure>${drawChart(readChart(chart), frame)}</figure>`);
  }
  for (const picture of pictures) {
    const alt = escapeMarkup(picture.alt ?? "");
    parts.push(
      `<figure><img src="${address(picture)}" alt="${alt}">${alt && `<figcaption>${alt}</figcaption>`}</figure>`,
    );
  }
  return parts.join("\n");
}
