// The colours of new content on a page of somebody's deck: those of its theme, as far as they can be seen there.
import { child, descendants, type Element } from "@velmora/documents/xml.ts";
import { type Chain, inheritedChild } from "../ppt-studio/draw-text.ts";
import type { Theme } from "../ppt-studio/theme.ts";
import { isAlike, isReadable, makeReadable, mixColors } from "../shared/company-color.ts";
import { type DeckStyle, PLAIN_STYLE } from "./style.ts";

const digitsOf = (color: string | undefined) => color?.slice(1, 7);

/** The colour that a text has, in its words or in the looks of its levels. */
export function inkOf(text: Element, lists: Chain, theme: Theme): string | undefined {
  const [paragraph] = descendants(text, "a:p");
  const looks = [
    child(paragraph, "a:r", "a:rPr") ?? child(paragraph, "a:endParaRPr"),
    ...lists.map((list) => child(list, "a:lvl1pPr", "a:defRPr")),
  ];
  return theme.color(inheritedChild(looks, "a:solidFill"));
}

/** `ground` is unknown where the content lies on a picture. Then only the page's own `letters` tell whether that is dark. */
export function pageColors(
  theme: Theme,
  ground: string | undefined,
  letters: string | undefined,
): Pick<DeckStyle, "colors" | "chartColors"> {
  const known = digitsOf(ground);
  const inks = [letters, theme.named("tx1"), "#000000", "#FFFFFF"].flatMap((color) => digitsOf(color) ?? []);
  // On pages of middle lightness, the letters that the others have are easier to read than they seem.
  const ink = inks.find((color) => !known || isReadable(color, known, color === digitsOf(letters) ? 3 : 4.5))!;
  const paper = known ?? (isReadable(ink, "FFFFFF", 4.5) ? "FFFFFF" : "1A1A1A");
  const accents = [1, 2, 3, 4, 5, 6].flatMap((number) => digitsOf(theme.named(`accent${number}`)) ?? []);
  const usual = [...accents, ...PLAIN_STYLE.chartColors];
  // Many themes have a colour twice, or that of the page. Then, darker or lighter ones take their place.
  const chartColors = [...usual, ...usual.map((color) => mixColors(color, ink, 0.5))].filter((color, at, all) =>
    [paper, ...all.slice(0, at)].every((other) => !isAlike(color, other)),
  );
  // A picture may have the theme's colour itself.
  const accent = makeReadable(known ? chartColors[0]! : mixColors(chartColors[0]!, ink, 0.5), paper, 3, ink);
  const colors = {
    paper,
    ink,
    accent,
    onAccent: [paper, "FFFFFF", "000000"].find((color) => isReadable(color, accent))!,
    muted: mixColors(ink, paper, 0.35),
    line: mixColors(ink, paper, 0.8),
    soft: mixColors(accent, paper, 0.9),
  };
  return { colors, chartColors };
}
