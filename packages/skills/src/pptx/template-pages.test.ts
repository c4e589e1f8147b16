// New pages in decks as companies have them.
import { type Deck, openDeck, type Slide } from "@velmora/documents/slides/deck.ts";
import { attribute, child, create, descendants, type Element, printXml, setAttribute } from "@velmora/documents/xml.ts";
import PptxGenJS from "pptxgenjs";
import { expect, test } from "vitest";
import { textLooks } from "../ppt-studio/draw-deck.ts";
import { isAlike, isReadable } from "../shared/company-color.ts";
import { expectWhole } from "../shared/test-office-file.ts";
import { editDeck } from "./commands.ts";
import { finishDeck } from "./finish.ts";
import { makeDeck } from "./new.ts";
import { pageColors } from "./page-colors.ts";
import { placeOf, shareOf } from "./places.ts";
import { readDeck } from "./read.ts";
import { PLAIN_STYLE } from "./style.ts";

const LOGO = `image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==`;
const DRAFT = `# 收入增长

- 华东 **3,280 万元**

<!-- 先讲结论 -->

---
# 三年对比

\`\`\`chart 柱状图
季度,2023,2024,2025
一季度,1,2,3
\`\`\``;

type Draw = (slide: PptxGenJS.Slide, title: string) => void;

/** With layouts that hold nothing: each page has all that is seen on it. */
async function company(titles: string[], draw: Draw, size = { width: 13.33, height: 7.5 }): Promise<Uint8Array> {
  const deck = new PptxGenJS();
  deck.defineLayout({ name: "own", ...size });
  deck.layout = "own";
  for (const title of titles) draw(deck.addSlide(), title);
  return finishDeck((await deck.write({ outputType: "uint8array" })) as Uint8Array, PLAIN_STYLE);
}

const withBar: Draw = (slide, title) => {
  slide.addShape("rect", { x: 0, y: 0, w: "100%", h: 0.9, fill: { color: "004B87" } });
  slide.addImage({ data: LOGO, x: 8, y: 0.2, w: 1.5, h: 0.5 });
  slide.addText(title, { x: 0.4, y: 0.2, w: 2, h: 0.5, fontSize: 26, color: "FFFFFF" });
  slide.addText(`${title}的要点`, { x: 0.5, y: 2, w: 6, h: 3, fontSize: 18 });
  slide.addNotes("旧的备注");
};

async function edited(bytes: Uint8Array, ...operations: Parameters<typeof editDeck>[1]) {
  const deck = openDeck(bytes);
  const told = await editDeck(deck, operations);
  const saved = deck.file.save();
  expectWhole(saved);
  return { told, deck: openDeck(saved), text: readDeck(openDeck(saved), "a.pptx") };
}

const placesOn = ({ file }: Deck, slide: Slide) =>
  slide.shapes.map(({ kind, element }) => ({
    kind,
    words: element.textContent!.trim(),
    box: placeOf(textLooks(file, slide, element).chain)!,
  }));

test.each([
  ["several pages with a bar of their own", ["概况", "背景"], 13.33],
  ["a single one", ["概况"], 13.33],
  ["narrow pages", ["概况", "背景"], 10],
])("%s: the look stays, and the content keeps away from it", async (_, titles, width) => {
  const template = await company(titles, withBar, { width, height: 7.5 });
  const { deck, text } = await edited(template, { op: "add", slide: 1, draft: DRAFT });
  const [, points, chart] = deck.slides;
  expect(text).toMatch(/第 2 页 ===[^=]*收入增长[^=]*华东 3,280 万元[^=]*备注：先讲结论\n\n=== 第 3 页/);
  for (const slide of [points, chart]) {
    const [logo, title, ...content] = placesOn(deck, slide!);
    expect(printXml(deck.file.xml(slide!.part))).toContain("004B87");
    expect(logo!.kind).toBe("picture");
    expect(title!.words).toMatch(/收入增长|三年对比/);
    expect(shareOf(title!.box, logo!.box)).toBe(0);
    expect(content.map(({ words }) => words)).toEqual([slide === points ? "华东 3,280 万元" : ""]);
    // The template's own text begins there, well below the bar.
    for (const { box } of content) expect(box.y / 914_400).toBeGreaterThan(1.99);
  }
});

test("behind a cover, pages have their titles at the top and their content below", async () => {
  const { bytes } = await makeDeck("# 年度汇报\n\n给管理层\n\n---\n# 概况\n\n- 要点", "-");
  const { deck } = await edited(bytes, { op: "add", slide: 1, draft: DRAFT });
  const [title, points] = placesOn(deck, deck.slides[1]!);
  expect([title!.words, points!.words]).toEqual(["收入增长", "华东 3,280 万元"]);
  expect(title!.box.y + title!.box.h).toBeLessThan(2 * 914_400);
  expect(points!.box.y).toBeGreaterThanOrEqual(title!.box.y + title!.box.h);
  expect(points!.box.h).toBeGreaterThan(3 * 914_400);
});

test("a title that becomes longer keeps away from the layout's logo", async () => {
  const template = new PptxGenJS();
  template.layout = "LAYOUT_WIDE";
  const title = { name: "title", type: "title", x: 0.5, y: 0.3, w: 12.3, h: 0.9, fontSize: 32 } as const;
  const objects = [
    { image: { data: LOGO, x: 11, y: 0.3, w: 1.8, h: 0.8 } },
    { placeholder: { options: title, text: "" } },
  ];
  template.defineSlideMaster({ title: "内页", objects });
  template.addSlide({ masterName: "内页" }).addText("研究背景", { placeholder: "title" });
  const bytes = finishDeck((await template.write({ outputType: "uint8array" })) as Uint8Array, PLAIN_STYLE);
  const rightAfter = async (words: string) => {
    const { deck } = await edited(bytes, { op: "text", slide: 1, shape: 1, with: words });
    const { box } = placesOn(deck, deck.slides[0]!)[0]!;
    return (box.x + box.w) / 914_400;
  };
  expect(await rightAfter("研究目标")).toBeCloseTo(12.8);
  expect(await rightAfter("Background, Objectives and Methods of the Research")).toBeLessThan(11);
});

test("behind a page with headings in colour, text is as dark as usual", async () => {
  const { bytes } = await makeDeck("# 年度汇报\n\n---\n# 重点\n\n## 渠道\n\n分级\n\n## 物流\n\n降本", "-");
  const { deck } = await edited(bytes, { op: "add", slide: 2, draft: "# 收入增长\n\n- 要点" });
  const [color] = descendants(deck.slides[2]!.shapes.at(-1)!.element, "a:srgbClr");
  expect(attribute(color, "val")).not.toBe(PLAIN_STYLE.colors.accent);
});

test("a cover keeps its picture and its title in the middle, and a bar at the side its words", async () => {
  const template = await company(["年度汇报", "概况", "背景"], (slide, title) => {
    if (title === "年度汇报") {
      slide.addImage({ data: LOGO, x: 0, y: 0, w: 13.33, h: 4.5 });
      slide.addText(title, { x: 4, y: 4.8, w: 5, h: 1 });
      return;
    }
    slide.addShape("rect", { x: 0, y: 0, w: 2, h: 7.5, fill: { color: "1F3B57" } });
    slide.addText("预算", { x: 0.2, y: 3, w: 1.6, h: 0.6, color: "FFFFFF" });
    slide.addText(title, { x: 2.4, y: 0.4, w: 5, h: 0.7, fontSize: 30 });
  });
  const draft = "# 收入增长\n\n- 要点";
  const { deck } = await edited(template, { op: "add", slide: 1, draft }, { op: "add", slide: 2, draft });
  const wordsOn = (page: number) => placesOn(deck, deck.slides[page - 1]!).map(({ words }) => words);
  expect([wordsOn(2), wordsOn(4)]).toEqual([
    ["收入增长", "要点"],
    ["预算", "收入增长", "要点"],
  ]);
  expect(printXml(deck.file.xml(deck.slides[1]!.part))).not.toContain("a:blip");
  const [title, points] = placesOn(deck, deck.slides[3]!).slice(1);
  expect(points!.box.x / 914_400).toBeCloseTo(title!.box.x / 914_400);
});

test("a title in a band at the foot of all pages stays there", async () => {
  const template = await company(["釉色", "窑温"], (slide, title) => {
    const band = { x: 0, y: 6.5, w: 13.33, h: 1, fill: { color: "7C3AED" } };
    slide.addText(title, { shape: "rect" as PptxGenJS.ShapeType, ...band, fontSize: 28 });
    slide.addText("1280 度", { x: 0.7, y: 1.5, w: 8, h: 1, fontSize: 16 });
  });
  const { deck } = await edited(template, { op: "add", slide: 1, draft: "# 收入增长\n\n- 要点" });
  const [band, points] = placesOn(deck, deck.slides[1]!);
  expect([band!.words, band!.box.y / 914_400, points!.words]).toEqual(["收入增长", 6.5, "要点"]);
});

test("a ribbon keeps its size, and a long title in it gets smaller letters", async () => {
  const template = await company(["观鸟", "路线"], (slide, title) => {
    const ribbon = { x: 4.6, y: 0.4, w: 4, h: 0.8, fill: { color: "FFC000" }, align: "center", fontSize: 24 } as const;
    slide.addText(title, { shape: "roundRect" as PptxGenJS.ShapeType, ...ribbon });
  });
  const { deck } = await edited(template, { op: "add", slide: 1, draft: "# 加盟店首年回本靠的是翻台\n\n- 要点" });
  const title = deck.slides[1]!.shapes[0]!.element;
  expect(placesOn(deck, deck.slides[1]!)[0]!.box.w / 914_400).toBeCloseTo(4);
  expect(Number(attribute(descendants(title, "a:rPr")[0], "sz"))).toBeLessThan(2400);
});

test("a page without room for more content is refused as a model", async () => {
  const template = new PptxGenJS();
  template.layout = "LAYOUT_WIDE";
  const bands = [0, 2.8].map((y) => ({ rect: { x: 0, y, w: 13.33, h: 2.8, fill: { color: "1F3B57" } } }));
  template.defineSlideMaster({ title: "封面", objects: bands });
  template.addSlide({ masterName: "封面" }).addText("年度汇报", { x: 0.7, y: 5.8, w: 12, h: 0.8 });
  const bytes = finishDeck((await template.write({ outputType: "uint8array" })) as Uint8Array, PLAIN_STYLE);
  await expect(edited(bytes, { op: "add", slide: 1, draft: DRAFT })).rejects.toThrow("第 1 页没有地方");
});

test("operations on one page keep their order, also if it is deleted first", async () => {
  const template = await company(["一", "二", "三"], withBar);
  const add = (words: string) => ({ op: "add", slide: 2, draft: `# ${words}\n\n- 要点` }) as const;
  const copy = { op: "duplicate", slide: 2 } as const;
  const titlesAfter = async (...operations: Parameters<typeof editDeck>[1]) => {
    const { deck } = await edited(template, ...operations);
    return deck.slides.map((slide) => placesOn(deck, slide)[1]!.words);
  };
  expect(await titlesAfter({ op: "delete", slide: 2 }, add("甲"), copy, add("乙"))).toEqual([
    "一",
    "甲",
    "二",
    "乙",
    "三",
  ]);
  expect(await titlesAfter(copy, { op: "move", slide: 2, to: 1 }, copy)).toEqual(["二", "二", "一", "二", "三"]);
});

test("links of new pages to sample pages go with these", async () => {
  const template = await company(["目录", "概况", "背景"], (slide, title) => {
    slide.addText([{ text: "返回目录", options: { hyperlink: { slide: 1 } } }], { x: 8, y: 0.1, w: 2, h: 0.4 });
    withBar(slide, title);
  });
  const { text } = await edited(template, { op: "add", slide: 2, draft: "# 甲\n\n- 要点" }, { op: "delete", slide: 1 });
  expect(text.match(/返回目录/g)).toHaveLength(3);
});

test.each([
  ["dark page", "0B1B33", undefined],
  ["light panel on a dark page", "0B1B33", "FFFFFF"],
  ["light page", "FFFFFF", undefined],
  ["page of middle lightness", "F28C28", undefined],
])(
  "words and series can be seen on a %s, though the theme has its colour and another one twice",
  async (_, ground, panel) => {
    const template = await company(["概况", "背景"], (slide, title) => {
      slide.background = { color: ground };
      if (panel) slide.addShape("rect", { x: 0.3, y: 1.2, w: 12.7, h: 6, fill: { color: panel } });
      slide.addText(title, { x: 0.4, y: 0.2, w: 9, h: 0.6, fontSize: 26, color: "888888" });
    });
    const opened = openDeck(template);
    const theme = opened.file.xml("ppt/theme/theme1.xml");
    const accents = { "a:accent1": ground, "a:accent2": "D2691E", "a:accent3": "D2691E" } as const;
    for (const [name, color] of Object.entries(accents))
      for (const entry of descendants(theme, name as "a:accent1"))
        setAttribute(child(entry, "a:srgbClr")!, "val", color);
    const { deck } = await edited(opened.file.save(), { op: "add", slide: 1, draft: DRAFT });
    const paper = panel ?? ground;
    const colorsIn = (root: Element) => descendants(root, "a:srgbClr").map((color) => attribute(color, "val")!);
    const words = deck.slides[1]!.shapes.at(-1)!.element;
    for (const color of colorsIn(words)) expect(isReadable(color, paper)).toBe(true);
    const chart = deck.file.xml(deck.file.list(/charts\/chart\d*\.xml$/)[0]!);
    const series = descendants(chart, "c:ser").map((one) => colorsIn(child(one, "c:spPr")!)[0]!);
    const pairs = series.flatMap((one, index) =>
      [paper, ...series.slice(0, index)].map((other) => isAlike(one, other)),
    );
    expect(pairs).toEqual(pairs.map(() => false));
  },
);

test("white words stay white on a blue page, and important ones can be told from a picture in the theme's blue", () => {
  const blue = "#2185C5";
  const named = (role: string) => (role === "accent1" ? blue : role === "tx1" ? "#000000" : undefined);
  const theme = { named } as Parameters<typeof pageColors>[0];
  expect(pageColors(theme, blue, "#FFFFFF").colors.ink).toBe("FFFFFF");
  expect(isReadable(pageColors(theme, undefined, "#FFFFFF").colors.accent, "2185C5", 2)).toBe(true);
});

test("a table lets the picture below it through, and is full elsewhere", async () => {
  const draft = "# 各仓费用\n\n| 仓库 | 租金 |\n| --- | --- |\n| 昆山 | 86 |";
  const veilsOn = async (draw: Draw) => {
    const { deck } = await edited(await company(["概况", "背景"], draw), { op: "add", slide: 1, draft });
    return descendants(deck.slides[1]!.shapes.at(-1)!.element, "a:tcPr").map(
      (cell) => descendants(cell, "a:alpha").length,
    );
  };
  const onPicture: Draw = (slide, title) => {
    slide.background = { data: LOGO };
    withBar(slide, title);
  };
  expect(await veilsOn(onPicture)).toEqual([0, 0, 1, 1]);
  expect(await veilsOn(withBar)).toEqual([0, 0, 0, 0]);
});

test("animations and being hidden stay behind, and a title that fits nowhere is reported", async () => {
  const opened = openDeck(await company(["概况", "背景"], withBar));
  const root = opened.file.xml(opened.slides[0]!.part).documentElement!;
  setAttribute(root, "show", "0");
  root.appendChild(create(root, "p:timing"));
  const draft = `# ${"关于进一步推进数字化转型的若干建议".repeat(5)}\n\n- 要点`;
  const { deck, told } = await edited(opened.file.save(), { op: "add", slide: 1, draft });
  const added = deck.file.xml(deck.slides[1]!.part).documentElement!;
  expect([attribute(added, "show"), descendants(added, "p:timing").length]).toEqual([undefined, 0]);
  expect(told[0]).toMatch(/加 1 页。注意：.*标题太长/);
});
