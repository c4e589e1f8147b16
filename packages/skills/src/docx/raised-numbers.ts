// Numbers above and below the line. Readers of a document see "10⁵", and look for it and write it like this.
import { smallTexts, withoutSmallSigns, withSmallSigns } from "@velmora/documents/word/signs.ts";
import { child, childElements, create, type Element, insert, remove } from "@velmora/documents/xml.ts";
import { textNodes } from "../shared/rich-text.ts";
import { PLACE, type Place, putIn } from "./mark-places.ts";

export const SMALL_SIGN = /[⁰¹²³⁴-⁹⁺⁻₀-₉₊₋]/;
const SMALL_DIGITS = /[⁰¹²³⁴-⁹⁺⁻]+|[₀-₉₊₋]+/;
/** What Word requires behind it in the look of a text. */
const BEHIND_HEIGHT = /^(rtl|cs|em|lang|eastAsianLayout|specVanish|oMath|rPrChange)$/;
const SMALL_NUMBER = /^[⁰¹²³⁴-⁹⁺⁻₀-₉₊₋.,;，、；~\s]+$/;
const LETTERS = /^[\p{Script=Latin}\d]{2}$/u;

export const hasWords = (paragraph: Element, words: string) => soughtTexts(paragraph, words).join("").includes(words);

/** Returns where such words stand. What is only a part of others, such as "go" in "ago", counts if there is nothing else. */
export function findWords(paragraphs: readonly Element[], words: string): Place[] {
  const found = paragraphs.flatMap((paragraph) => {
    const text = soughtTexts(paragraph, words).join("");
    return Array.from(text.split("").keys())
      .filter((from) => text.startsWith(words, from))
      .map((from) => {
        const to = from + words.length;
        const isPart = [from, to].some((edge) => LETTERS.test(text.slice(Math.max(0, edge - 1), edge + 1)));
        return { paragraph, from, to, isPart };
      });
  });
  const whole = found.filter(({ isPart }) => !isPart);
  return whole.length > 0 ? whole : found;
}

/**
 * Returns the texts of a paragraph as somebody looks for words in them: with raised and lowered numbers, as the reader shows them,
 * or without. But 10⁵ is never 105.
 */
function soughtTexts(paragraph: Element, words: string): string[] {
  let last = "";
  return textNodes(paragraph, "w").map((text) => {
    const small = withSmallSigns(text);
    last = SMALL_SIGN.test(words) || /\d$/.test(last) ? small : (text.textContent ?? "");
    return last;
  });
}

/** Raises and lowers the numbers that a new text has as the reader shows them. */
export function raiseTyped(paragraph: Element): void {
  const find = () =>
    textNodes(paragraph, "w").find((one) => !smallTexts(one).length && SMALL_SIGN.test(one.textContent!));
  for (let text = find(); text; text = find()) {
    const [signs] = SMALL_DIGITS.exec(text.textContent!)!;
    const [before, ...after] = text.textContent!.split(signs);
    text.textContent = `${before}${PLACE}${after.join(signs)}`;
    const look = (child(text.parentNode, "w:rPr")?.cloneNode(true) ?? create(text, "w:rPr")) as Element;
    childElements(look, "w:vertAlign").forEach(remove);
    const height = create(text, "w:vertAlign", { "w:val": /[₀-₉₊₋]/.test(signs) ? "subscript" : "superscript" });
    insert(
      look,
      height,
      childElements(look).find(({ localName }) => BEHIND_HEIGHT.test(localName!)),
    );
    const number = create(text, "w:t", { "xml:space": "preserve" }, withoutSmallSigns(signs));
    putIn(paragraph, PLACE, create(text, "w:r", {}, look, number));
  }
}

/**
 * Shows raised and lowered numbers as the reader does, also when only these `words` are looked for. What it returns makes them
 * ordinary ones again.
 */
export function raiseNumbers(paragraph: Element, words?: string): () => void {
  const all = textNodes(paragraph, "w");
  const sought = words === undefined ? all.map(withSmallSigns) : soughtTexts(paragraph, words);
  if (all.every((text) => smallTexts(text).length === 0)) return () => {};
  const before = new Map(all.map((text, index) => [text, { old: text.textContent!, now: sought[index]! }]));
  for (const [text, { now }] of before) if (now !== text.textContent) text.textContent = now;
  return () => {
    for (const text of textNodes(paragraph, "w")) {
      const { old, now } = before.get(text) ?? {};
      const words = text.textContent!;
      if (smallTexts(text).length === 0) continue;
      if (SMALL_NUMBER.test(words)) text.textContent = withoutSmallSigns(words);
      // Other words in the place of a number stand in the line.
      else if (old !== now || (/\p{L}/u.test(words) && !/\p{L}/u.test(old ?? words)))
        for (const height of childElements(child(text.parentNode, "w:rPr"), "w:vertAlign")) remove(height);
    }
  };
}
