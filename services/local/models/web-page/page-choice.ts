// Chooses what of a page is told, and in which order: from its title on as it stands there, then what stands before the title
// and beside the text.
import { amountOf, lettersIn, measure } from "./page-amounts.ts";
import { dropMenus } from "./page-menus.ts";
import {
  childElements,
  findElement,
  isElement,
  type PageElement,
  type PagePart,
  signsOf,
  textOf,
} from "./page-tree.ts";

const ASIDE =
  /(?:^|[-_\s])(?:aside|sidebar|side|related|recommend(?:ed)?|hot|rank(?:ing)?|popular|advert|ads?|promo)(?:$|[-_\s])/i;
const DATE =
  /\d{4}\s*[-/.年]\s*\d{1,2}\s*[-/.月]\s*\d{1,2}|\b\d{1,2}(?:st|nd|rd|th)?,? (?:of )?[A-Z][a-z]{2,8}\.?,? \d{4}|\b[A-Z][a-z]{2,8}\.? \d{1,2}(?:st|nd|rd|th)?,? \d{4}/;
const TODAY = /今天|今日|today/i;
/** A line with a date isn't longer, nor is what stands between an unknown title and its text. */
const LONGEST_LINE = 200;
/** A title may be followed, or be preceded, by the site's name. */
const [NAME_AFTER, NAME_BEFORE] = [/^[-|_–—·•:：»«~(（【<>]/, /[-|_–—·•:：»«~)）】<>]$/];

export function choosePage(root: PageElement, title: string): { title: string; parts: PagePart[] } {
  measure(root);
  const heading = findHeading(root, title);
  const front = { ...root, parts: takeBefore(root, heading ?? findStart(root)) };
  measure(front);
  dropMenus(front);
  dropMenus(root);
  const asides = takeAsides(root);
  if (heading?.parent) heading.parent.parts = heading.parent.parts.filter((part) => part !== heading);
  return {
    title: (heading ? textOf(heading) : title).replace(/\s+/g, " ").trim(),
    parts: [...root.parts, ...asides, ...front.parts],
  };
}

/** The title as it stands on the page. */
function findHeading(root: PageElement, title: string): PageElement | undefined {
  const plain = (text: string) => text.replace(/[\s\u200b]+/g, "").toLowerCase();
  const wanted = plain(title);
  const longest = lettersIn(title) * 2 + 20;
  if (!wanted) return undefined;
  function isTitle(element: PageElement): boolean {
    const { text } = element.amount!;
    if (text < 3 || text > longest) return false;
    const own = plain(textOf(element));
    const [short, long] = own.length < wanted.length ? [own, wanted] : [wanted, own];
    if (long === short) return true;
    if (short.length < 4) return false;
    const isFirst = long.startsWith(short) && NAME_AFTER.test(long.slice(short.length));
    return isFirst || (long.endsWith(short) && NAME_BEFORE.test(long.slice(0, -short.length)));
  }
  return (
    findElement(root, (element) => /^h[1-6]$/.test(element.name) && isTitle(element)) ??
    findElement(root, (element) => element.name !== "a" && isTitle(element))
  );
}

/** Where the article begins if its title isn't found. What stands close above it may be the title. */
function findStart(root: PageElement): PageElement {
  const { article } = root.amount!;
  let start = root;
  for (let inner: PageElement | undefined = root; inner; ) {
    start = inner;
    inner = childElements(inner).find((child) => article > 0 && child.amount!.article > article * 0.9);
  }
  for (let levels = 0; levels < 2 && start.parent?.parent; levels++) {
    const { text, linkCount } = amountOf(start.parent.parts.slice(0, start.parent.parts.indexOf(start)));
    if (text > LONGEST_LINE || linkCount > 2) break;
    start = start.parent;
  }
  return start;
}

/** Takes out what stands before this element, but for a date just above it. */
function takeBefore(root: PageElement, start: PageElement): PagePart[] {
  const levels: { parent: PageElement; before: PagePart[]; after: PagePart[] }[] = [];
  for (let child = start, { parent } = start; parent; child = parent, { parent } = parent) {
    const isBlock = (part: PagePart) => isElement(part) && part.place === "block";
    const place = parent.parts.indexOf(child);
    // What stands on the same line stays with it.
    const index = isBlock(child) ? place : parent.parts.slice(0, place).findLastIndex(isBlock) + 1;
    levels.push({ parent, before: parent.parts.slice(0, index), after: parent.parts.slice(index) });
  }
  const { article } = amountOf(levels.flatMap(({ before }) => before));
  const isInArticle = article > root.amount!.article * 0.3;
  const taken = levels.map(({ parent, before, after }, level) => {
    const isKept = (part: PagePart) =>
      isElement(part) && ((isInArticle && part.amount!.article > 0) || (level < 2 && isDateLine(part)));
    parent.parts = [...before.filter(isKept), ...after];
    return before.filter((part) => !isKept(part));
  });
  const parts = taken.reverse().flat();
  for (const part of parts) if (isElement(part)) forgetArticle(part);
  return parts;
}

function isDateLine(element: PageElement): boolean {
  const text = element.amount!.text < LONGEST_LINE ? textOf(element) : "";
  return DATE.test(text) && !TODAY.test(text);
}

function forgetArticle(element: PageElement): void {
  element.isArticle = false;
  for (const child of childElements(element)) forgetArticle(child);
}

/** Takes out what stands beside the text: also lists of links between the title and the text. */
function takeAsides(root: PageElement): PagePart[] {
  const taken: PagePart[] = [];
  let hasBegun = false;
  function take(element: PageElement): void {
    hasBegun ||= element.isArticle;
    element.parts = element.parts.filter((part) => {
      if (!isElement(part)) return true;
      const { article, text, links, linkCount, hasFile } = part.amount!;
      const isList = !hasBegun && !hasFile && linkCount > 2 && links > text / 2;
      const isAside = article === 0 && (part.name === "aside" || ASIDE.test(signsOf(part)) || isList);
      if (isAside) taken.push(part);
      else take(part);
      return !isAside;
    });
  }
  take(root);
  return taken;
}
