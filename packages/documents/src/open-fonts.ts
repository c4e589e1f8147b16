// How a text of an OpenDocument file is written. It matters for symbol fonts, whose letters are signs, and for raised and lowered
// numbers.
import type { Height } from "./word/signs.ts";
import { attribute, child, descendants, type Element, isElement } from "./xml.ts";

/** `roots` contain the styles and the fonts. The returned function gets the element with the text. */
export function readFonts(roots: readonly (Element | null)[]): (holder: Element) => string | undefined {
  const all = (name: "style:font-face" | "style:style") =>
    roots.flatMap((root) => (root ? descendants(root, name) : []));
  const faces = new Map(
    all("style:font-face").map((face) => [attribute(face, "style:name"), attribute(face, "svg:font-family")]),
  );
  const styles = new Map(
    all("style:style").map((style) => {
      const look = child(style, "style:text-properties");
      const font = faces.get(attribute(look, "style:font-name")) ?? attribute(look, "fo:font-family");
      return [attribute(style, "style:name"), font?.replaceAll("'", "")];
    }),
  );
  return (holder) => {
    for (let around: Element | null = holder; around; around = around.parentElement) {
      const font = styles.get(attribute(around, "text:style-name"));
      if (font || !isElement(around, "text:span")) return font;
    }
    return undefined;
  };
}

/** The returned function gets the element with the text. */
export function readHeights(roots: readonly (Element | null)[]): (holder: Element) => Height | undefined {
  const styles = new Map<string | undefined, Height>();
  for (const style of roots.flatMap((root) => (root ? descendants(root, "style:style") : []))) {
    // Such as "super 58%", "-33% 58%".
    const place = attribute(child(style, "style:text-properties"), "style:text-position") ?? "";
    if (/^(?:super|[1-9])/.test(place)) styles.set(attribute(style, "style:name"), "superscript");
    if (/^(?:sub|-)/.test(place)) styles.set(attribute(style, "style:name"), "subscript");
  }
  return (holder) => (isElement(holder, "text:span") ? styles.get(attribute(holder, "text:style-name")) : undefined);
}
