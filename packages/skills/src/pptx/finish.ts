// Puts right what the library leaves undone in a new deck: fonts and colours as a theme, so that whatever people add fits,
// and paragraphs as PowerPoint wants them.
import { OfficeFile } from "@velmora/documents/office-file.ts";
import {
  attribute,
  child,
  childElements,
  create,
  type Document,
  descendants,
  type Element,
  insert,
  insertAfter,
  remove,
  setAttribute,
} from "@velmora/documents/xml.ts";
import { placeFigures } from "./line-figures.ts";
import type { DeckStyle } from "./style.ts";

export function finishDeck(deck: Uint8Array, style: DeckStyle): Uint8Array {
  const file = new OfficeFile(deck, "pptx");
  dressTheme(file, style);
  const presentation = file.xml(file.main).documentElement!;
  const notes = child(presentation, "p:notesMasterIdLst");
  if (notes) insertAfter(notes, child(presentation, "p:sldMasterIdLst")!);
  for (const part of file.list(/^ppt\/charts\/chart\d+\.xml$/)) mendChart(file.xml(part));
  for (const part of file.list(/^ppt\/slides\/slide\d+\.xml$/)) {
    const slide = file.xml(part);
    // A paragraph's look may stand only at its beginning, not before each run: PowerPoint would call the file damaged.
    for (const look of descendants(slide, "a:pPr")) if (look.previousSibling) remove(look);
    for (const run of descendants(slide, "a:rPr")) setAttribute(run, "lang", "zh-CN");
    descendants(slide, "p:txBody").forEach(indentLists);
  }
  for (const part of file.list(/^ppt\/(slides|notesSlides)\/\w+\.xml$/))
    descendants(file.xml(part), "a:t").forEach(breakLines);
  return file.save();
}

/** A list inside a point begins where the words of that point do, which depends on the width of its number. */
function indentLists(body: Element): void {
  const edges: number[] = [];
  for (const paragraph of childElements(body, "a:p")) {
    const look = child(paragraph, "a:pPr");
    const hanging = -Number(attribute(look, "indent") ?? 0);
    if (!look || hanging <= 0) continue;
    const level = Number(attribute(look, "lvl") ?? 0);
    edges[level] = (edges[level - 1] ?? 0) + hanging;
    setAttribute(look, "marL", edges[level]);
  }
}

/** PowerPoint shows the end of a line inside a text as a space. */
function breakLines(text: Element): void {
  const run = text.parentNode as Element;
  const lines = text.textContent!.split(/\r?\n/);
  for (const line of lines.slice(0, -1)) {
    const before = run.cloneNode(true) as Element;
    child(before, "a:t")!.textContent = line;
    const look = child(run, "a:rPr")?.cloneNode(true) as Element | undefined;
    const parts = [...(line ? [before] : []), create(run, "a:br", {}, ...(look ? [look] : []))];
    for (const part of parts) run.parentNode!.insertBefore(part, run);
  }
  text.textContent = lines.at(-1)!;
  if (lines.length > 1 && !text.textContent) remove(run);
}

/**
 * Lines must say how they are grouped, have no looks of bars, and name their points before the labels. A chart may name no
 * axis that it doesn't have.
 */
function mendChart(chart: Document): void {
  for (const lines of descendants(chart, "c:lineChart")) {
    if (!child(lines, "c:grouping")) insert(lines, create(lines, "c:grouping", { val: "standard" }), lines.firstChild);
    for (const look of descendants(lines, "c:invertIfNegative")) remove(look);
    for (const series of childElements(lines, "c:ser")) {
      const [marker, labels] = [child(series, "c:marker"), child(series, "c:dLbls")];
      if (marker && labels) insert(series, marker, labels);
    }
    placeFigures(lines);
  }
  const axes = new Set(descendants(chart, "c:crossAx").map((axis) => attribute(axis, "val")));
  for (const axis of descendants(chart, "c:axId")) if (!axes.has(attribute(axis, "val"))) remove(axis);
}

function dressTheme(file: OfficeFile, { fonts: typefaces, colors, chartColors }: DeckStyle): void {
  for (const part of file.list(/^ppt\/theme\/theme\d+\.xml$/)) {
    const theme = file.xml(part);
    for (const kind of ["a:majorFont", "a:minorFont"] as const) {
      const { latin, chinese } = kind === "a:majorFont" ? typefaces.heading : typefaces.text;
      for (const fonts of descendants(theme, kind)) {
        setAttribute(child(fonts, "a:latin")!, "typeface", latin);
        setAttribute(child(fonts, "a:ea")!, "typeface", chinese);
        // Removed, because they would be used instead of the font for Chinese.
        for (const font of childElements(fonts, "a:font")) remove(font);
      }
    }
    const accents = chartColors.map((color, index) => [`a:accent${index + 1}`, color] as const);
    const grounds = { "a:dk1": colors.ink, "a:lt1": colors.paper, "a:dk2": colors.accent, "a:lt2": colors.soft };
    for (const [name, color] of [...Object.entries(grounds), ["a:hlink", colors.accent], ...accents] as const) {
      for (const entry of descendants(theme, name as "a:dk2")) {
        for (const old of childElements(entry)) remove(old);
        entry.appendChild(create(entry, "a:srgbClr", { val: color }));
      }
    }
  }
}
