// How much text the parts of a page hold, by which menus and titles are known.
import { isElement, type PageElement, type PagePart, textOf } from "./page-tree.ts";

/** Counted in Latin letters. A Chinese one is worth three. */
export interface Amount {
  text: number;
  links: number;
  /** In links that are longer than the names in a menu. */
  longLinks: number;
  linkCount: number;
  article: number;
  hasFile: boolean;
  /** How many entries of lists have words before a link, such as "2 勺" before an ingredient. */
  items: number;
}

const LONG_LINK = 20;
/** The name of a document that can be downloaded. */
export const FILE = /\.(?:docx?|xlsx?|pptx?|pdf|wps|et|ofd|zip|rar|7z|csv|txt|odt|ods)(?:$|[?#\s)）])/i;

const nothing = (): Amount => ({
  text: 0,
  links: 0,
  longLinks: 0,
  linkCount: 0,
  article: 0,
  hasFile: false,
  items: 0,
});

const isLink = ({ name }: PageElement) => name === "a" || name === "button";

/** Measures all elements within this one. */
export function measure(element: PageElement, isInLink = false): void {
  const isOuterLink = !isInLink && isLink(element);
  for (const part of element.parts) if (isElement(part)) measure(part, isInLink || isOuterLink);
  const amount = amountOf(element.parts);
  if (element.isArticle) amount.article += amountOf(element.parts.filter((part) => !isElement(part))).text;
  if (isOuterLink && amount.text > 0) {
    amount.links = amount.text;
    amount.longLinks = amount.text >= LONG_LINK ? amount.text : 0;
    amount.linkCount = 1;
    const { address = "", attributes } = element;
    amount.hasFile = attributes.download !== undefined || FILE.test(address) || FILE.test(textOf(element));
  }
  if (element.name === "li" && amount.linkCount > 0 && beginsWithWords(element)) amount.items++;
  element.amount = amount;
}

/** No menu does, though one of its entries can be "你好，请登录". */
export const listsThings = ({ items, linkCount }: Amount) => items > 0 && items >= linkCount / 2;

function beginsWithWords(element: PageElement): boolean {
  const first = element.parts.find((part) => (isElement(part) ? part.amount!.text > 0 : part.trim()));
  if (!isElement(first)) return /[\p{L}\p{N}]/u.test(first ?? "");
  const isTitle = first.place === "block" && first.amount!.linkCount === 0;
  return !isLink(first) && !isTitle && beginsWithWords(first);
}

/** Of parts that have been measured. */
export function amountOf(parts: readonly PagePart[]): Amount {
  const sum = nothing();
  for (const part of parts) {
    if (!isElement(part)) {
      sum.text += lettersIn(part);
      continue;
    }
    const { amount = nothing() } = part;
    for (const key of ["text", "links", "longLinks", "linkCount", "article", "items"] as const) sum[key] += amount[key];
    sum.hasFile ||= amount.hasFile;
  }
  return sum;
}

export function lettersIn(text: string): number {
  let letters = 0;
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index);
    if (code > 0x2e7f) letters += code === 0x3000 ? 0 : 3;
    else if (code > 0x20 && code !== 0xa0) letters++;
  }
  return letters;
}
