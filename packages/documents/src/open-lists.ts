// How the lists of OpenDocument texts are numbered.
import { countLists, type ListLevel } from "./word/list-numbers.ts";
import { attribute, childElements, descendants, type Element, isElement } from "./xml.ts";

const FORMATS: Partial<Record<string, string>> = {
  "01, 02, 03, ...": "decimalZero",
  a: "lowerLetter",
  A: "upperLetter",
  i: "lowerRoman",
  I: "upperRoman",
  "一, 二, 三, ...": "chineseCounting",
  "壹, 贰, 叁, ...": "chineseLegalSimplified",
  "甲, 乙, 丙, ...": "ideographTraditional",
  "子, 丑, 寅, ...": "ideographZodiac",
  "①, ②, ③, ...": "decimalEnclosedCircle",
};

/**
 * `roots` contain the styles of the lists. The returned function counts, so it must be called once for each item and for
 * each heading outside of lists, in order. It returns what is printed before it, such as "3. ".
 */
export function readPointNumbers(roots: readonly (Element | null)[]): (point: Element) => string {
  const all = (name: "text:list-style" | "text:outline-style" | "style:style") =>
    roots.flatMap((root) => (root ? descendants(root, name) : []));
  const outlines = all("text:outline-style");
  const styles = new Map(
    [...all("text:list-style"), ...outlines].map((style) => [
      attribute(style, "style:name"),
      childElements(style).map(readLevel),
    ]),
  );
  const headings = styles.get(attribute(outlines[0], "style:name")) ?? [];
  const isOutside = readUnnumbered(all("style:style"));
  const count = countLists();
  /** Which list each outermost one belongs to, and the last of each style. */
  const uses = new Map<Element | string, string>();
  let begun = 0;
  return (point) => {
    if (isElement(point, "text:h")) {
      const levels = headings.slice(0, Number(attribute(point, "text:outline-level") ?? 1));
      const isCounted = levels.length > 0 && attribute(point, "text:is-list-header") !== "true" && !isOutside(point);
      const number = isCounted && count("", "", levels);
      return number ? `${number} ` : "";
    }
    const lists = listsAround(point);
    const whole = lists.at(-1)!;
    const own = lists.map((list) => attribute(list, "text:style-name")).find(Boolean) ?? "";
    const levels = styles.get(attribute(point, "text:style-override") ?? own)?.slice(0, lists.length) ?? [];
    if (levels.length < lists.length) return "- ";
    // A list can continue the numbers of an earlier one.
    const goesOn = attribute(whole, "text:continue-numbering") === "true" || attribute(whole, "text:continue-list");
    const list = uses.get(whole) ?? ((goesOn && uses.get(own)) || `${own} ${uses.size}`);
    for (const key of [whole, own]) uses.set(key, list);
    const start = attribute(point, "text:start-value");
    const number = start === undefined ? count(list, "", levels) : count(list, `${begun++}`, levels, Number(start));
    return number && `${number} `;
  };
}

/** Some headings, such as "前言", are left without a number. Their style, or one that it is based on, then names no list. */
function readUnnumbered(all: readonly Element[]): (heading: Element) => boolean {
  const styles = new Map(
    all
      .filter((style) => attribute(style, "style:family") === "paragraph")
      .map((style) => [attribute(style, "style:name"), style]),
  );
  return (heading) => {
    const seen = new Set<Element>();
    let style = styles.get(attribute(heading, "text:style-name"));
    while (style && !seen.has(style) && attribute(style, "style:list-style-name") === undefined) {
      seen.add(style);
      style = styles.get(attribute(style, "style:parent-style-name"));
    }
    return attribute(style, "style:list-style-name") === "";
  };
}

/** Returns the lists that contain the item, beginning with the innermost one. */
function listsAround(point: Element): Element[] {
  const found: Element[] = [];
  for (
    let node = point.parentNode;
    isElement(node, "text:list") || isElement(node, "text:list-item");
    node = node.parentNode
  )
    if (isElement(node, "text:list")) found.push(node);
  return found;
}

function readLevel(style: Element): ListLevel {
  const of = (name: string) => attribute(style, name) ?? "";
  const level = Number(of("text:level"));
  const shown = Math.min(Number(of("text:display-levels") || 1), level);
  const numbers = Array.from({ length: shown }, (_, index) => `%${level - shown + 1 + index}`).join(".");
  const written = of("loext:num-list-format").replace(/%(\d+)%/g, "%$1");
  const format = of("style:num-format");
  const isNumber = isElement(style, "text:list-level-style-number") || isElement(style, "text:outline-level-style");
  return {
    start: Number(of("text:start-value") || 1),
    format: isNumber ? (FORMATS[format] ?? "decimal") : "bullet",
    text: format && (written || of("style:num-prefix") + numbers + of("style:num-suffix")),
    isInDigits: false,
  };
}
