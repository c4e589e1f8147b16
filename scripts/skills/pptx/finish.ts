// Puts right what the library leaves undone in a new deck: fonts and colours as a theme, so that whatever people add fits,
// and paragraphs as PowerPoint wants them.
import { CHART_COLORS, COLORS, FONTS } from "../shared/design.ts";
import { OfficeFile } from "../shared/office-file.ts";
import { child, childElements, create, descendants, remove, setAttribute } from "../shared/xml.ts";

export function finishDeck(deck: Uint8Array): Uint8Array {
  const file = new OfficeFile(deck, "pptx");
  dressTheme(file);
  for (const part of file.list(/^ppt\/slides\/slide\d+\.xml$/)) {
    const slide = file.xml(part);
    // A paragraph's look may stand only at its beginning, not before each run: PowerPoint would call the file damaged.
    for (const look of descendants(slide, "a:pPr")) if (look.previousSibling) remove(look);
    for (const run of descendants(slide, "a:rPr")) setAttribute(run, "lang", "zh-CN");
  }
  return file.save();
}

function dressTheme(file: OfficeFile): void {
  for (const part of file.list(/^ppt\/theme\/theme\d+\.xml$/)) {
    const theme = file.xml(part);
    for (const kind of ["a:majorFont", "a:minorFont"] as const) {
      for (const fonts of descendants(theme, kind)) {
        setAttribute(child(fonts, "a:latin")!, "typeface", FONTS.latin);
        setAttribute(child(fonts, "a:ea")!, "typeface", FONTS.chinese);
        // They would win over the font for Chinese.
        for (const font of childElements(fonts, "a:font")) remove(font);
      }
    }
    const accents = CHART_COLORS.map((color, index) => [`a:accent${index + 1}`, color] as const);
    for (const [name, color] of [["a:dk2", COLORS.accent], ["a:lt2", COLORS.soft], ...accents] as const) {
      for (const entry of descendants(theme, name as "a:dk2")) {
        for (const old of childElements(entry)) remove(old);
        entry.appendChild(create(entry, "a:srgbClr", { val: color }));
      }
    }
  }
}
