// The paragraphs of a shape or a cell as HTML. What a paragraph doesn't say about its look, its shape does, then the
// layout, then the master.
import { attribute, child, childElements, type Element, isElement, type Name } from "@velmora/documents/xml.ts";
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import type { Theme } from "./theme.ts";

export const EMU_PER_PIXEL = 9525;

/** The line height of common Chinese fonts, which are higher than Latin ones. */
export const LINE_HEIGHT = 1.3;
const ALIGNMENTS: Partial<Record<string, string>> = { ctr: "center", r: "right", just: "justify" };

/** Stands in the drawing for the number of its slide. No text can hold it. */
export const SLIDE_NUMBER = "\u0001";

/** From the nearest to the most general. */
export type Chain = readonly (Element | undefined)[];

export function inherited(chain: Chain, name: string): string | undefined {
  return chain.map((element) => attribute(element, name)).find((value) => value !== undefined);
}

export function inheritedChild(chain: Chain, ...path: Name[]): Element | undefined {
  return chain.map((element) => child(element, ...path)).find(Boolean);
}

/** `lists` hold a look for each level of paragraphs. */
export function drawParagraphs(body: Element | undefined, lists: Chain, theme: Theme): string {
  const scale = Number(attribute(child(body, "a:bodyPr", "a:normAutofit"), "fontScale") ?? 100_000) / 100_000;
  /** By levels: the number of the last point, and the one from which it is counted. */
  const counts: ({ start: number; number: number } | undefined)[] = [];

  const runLook = (chain: Chain) => {
    const size = (Number(inherited(chain, "sz") ?? 1800) / 100) * scale;
    const font = (name: Name) => attribute(inheritedChild(chain, name), "typeface");
    const css = [
      `font-size:${size}pt`,
      `font-family:${theme.fontFamily(font("a:latin"), font("a:ea"))}`,
      `color:${theme.color(inheritedChild(chain, "a:solidFill")) ?? "inherit"}`,
      `font-weight:${inherited(chain, "b") === "1" ? 700 : 400}`,
      `font-style:${inherited(chain, "i") === "1" ? "italic" : "normal"}`,
    ];
    return { size, css: css.join(";") };
  };

  return childElements(body, "a:p")
    .map((paragraph) => {
      const own = child(paragraph, "a:pPr");
      const level = Number(attribute(own, "lvl") ?? 0);
      const looks = [own, ...lists.map((list) => child(list, `a:lvl${level + 1}pPr`))];
      const lookOf = (look: Element | undefined) => runLook([look, ...looks.map((one) => child(one, "a:defRPr"))]);
      const runs = childElements(paragraph).filter((run) => isElement(run, "a:br") || child(run, "a:t"));
      const words = runs.map((run) => {
        const written = isElement(run, "a:br") ? "\n" : (child(run, "a:t")!.textContent ?? "");
        // What stands there may be the number that the slide had before others were added.
        const text = attribute(run, "type") === "slidenum" ? SLIDE_NUMBER : written;
        return `<span style="${lookOf(child(run, "a:rPr")).css}">${escapeMarkup(text)}</span>`;
      });
      const first = lookOf(child(runs[0], "a:rPr") ?? child(paragraph, "a:endParaRPr"));
      /** In points. */
      const space = (name: Name, whole: number) => {
        const [entry] = childElements(inheritedChild(looks, name));
        const value = Number(attribute(entry, "val"));
        return entry && (isElement(entry, "a:spcPts") ? value / 100 : (value / 100_000) * whole);
      };
      const pixels = (name: string) => Number(inherited(looks, name) ?? 0) / EMU_PER_PIXEL;

      const bullet = looks
        .flatMap((look) => childElements(look))
        .find(({ localName }) => /^bu(None|Char|AutoNum)$/.test(localName ?? ""));
      counts.length = level + 1;
      const start = Number(attribute(bullet, "startAt") ?? 1);
      const number = counts[level]?.start === start ? counts[level].number + 1 : start;
      counts[level] = isElement(bullet, "a:buAutoNum") ? { start, number } : undefined;
      const mark = counts[level] ? `${number}.` : isElement(bullet, "a:buChar") && "•";
      if (mark && runs.length > 0) words.unshift(`<i style="min-width:${-pixels("indent")}px">${mark}</i>`);

      const css = [
        first.css,
        `line-height:${(space("a:lnSpc", first.size * LINE_HEIGHT) ?? first.size * LINE_HEIGHT) / first.size}`,
        `padding:${space("a:spcBef", first.size) ?? 0}pt 0 ${space("a:spcAft", first.size) ?? 0}pt ${pixels("marL")}px`,
        `text-indent:${pixels("indent")}px`,
        `text-align:${ALIGNMENTS[inherited(looks, "algn") ?? ""] ?? "left"}`,
      ];
      return `<p style="${css.join(";")}">${words.join("") || "<br>"}</p>`;
    })
    .join("");
}
