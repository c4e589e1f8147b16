// Which addresses of a page's links and pictures are told, and how.
import type { PageElement } from "./page-tree.ts";

export interface PagePlace {
  /** The page's own address. */
  url: string;
  /** What its short addresses begin with. */
  base: string;
}

/** The attributes for pictures that a script loads when they are scrolled to. */
const LATER_SOURCES = ["data-src", "data-original", "data-actualsrc", "data-lazy-src", "data-url", "zoomfile", "file"];
/** Such as an encyclopaedia's formulas, whose text is that of the picture. */
const FORMULA = /\b(?:mwe-math|latex|tex\b)/;

/** Undefined if the address is of no use: a script, a place in the same page, a picture that is in the page itself. */
export function addressOf(name: string, attributes: PageElement["attributes"], place: PagePlace): string | undefined {
  const { href, src, data } = attributes;
  if (name === "a") return href === undefined || href.startsWith("#") ? undefined : shownAddress(href, place);
  if (name === "img") {
    const later = LATER_SOURCES.map((attribute) => attributes[attribute]).find((value) => /[./]/.test(value ?? ""));
    const isFormula = FORMULA.test(attributes.class ?? "");
    return isFormula ? undefined : shownAddress(later ?? src ?? "", place);
  }
  return shownAddress(src ?? data ?? "", place);
}

export function shownAddress(address: string, { url, base }: PagePlace): string | undefined {
  const target = URL.parse(address, base);
  if (!address.trim() || !target || !/^(?:https?|ftp|mailto|tel):$/.test(target.protocol)) return undefined;
  // The rest is what a new mail would say.
  if (target.protocol === "mailto:") target.search = "";
  const isSamePage = target.hash && target.href.slice(0, -target.hash.length) === url.replace(/#.*/, "");
  return isSamePage ? undefined : target.href.replace(/(?:%[89A-F][\dA-F])+/gi, readLetters);
}

/** Chinese letters take nine characters each in an address. Others are left, since they might end it. */
function readLetters(code: string): string {
  try {
    const letters = decodeURIComponent(code);
    return /^[\p{L}\p{M}\p{N}]+$/u.test(letters) ? letters : code;
  } catch {
    return code;
  }
}
