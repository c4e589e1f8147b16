// Tells whether pieces of a line that touch each other in the page's source are drawn apart, which mostly stands in style
// sheets that aren't read.
import { isElement, type PageElement, type PagePart } from "./page-tree.ts";

const STARTS_APART = /^\s*(?:(?:19|20)\d\d[-/.年]\d|\p{L}{2,8}[：:])/u;
const ENDS_WITH_DATE = /(?:(?:19|20)\d\d[-/.年]\d{1,2}[-/.月]\d{1,2}日?|\d\d:\d\d)\s*$/;
/** Others only change how a part of a word looks. */
const PIECES = new Set(["cite", "label", "small", "span", "time"]);

/** A number or a price in several pieces isn't. */
export function areApart(before: PageElement, after: PageElement): boolean {
  if (before.place !== "inline" || after.place !== "inline") return false;
  // Such as the numbers of a list's pages.
  if ((before.name === "a" || after.name === "a") && !after.parent?.hasText) return true;
  // Manuals draw a colon between a parameter and its type.
  if (after.classes.includes("classifier")) return true;
  const [end, start] = [edgeText(before, -1), edgeText(after, 0)];
  if (!end || !start) return false;
  if (STARTS_APART.test(start) || ENDS_WITH_DATE.test(end)) return true;
  // Editors make pieces with styles of their own wherever something was changed.
  const areNamed = [before, after].every(({ name, attributes }) => PIECES.has(name) && attributes.style === undefined);
  return areNamed && /\p{L}{2}$/u.test(end) && /^\p{L}{2}/u.test(start);
}

/** The first or last text in the element. */
function edgeText(element: PageElement, edge: 0 | -1): string {
  let part: PagePart | undefined = element;
  while (isElement(part)) part = part.parts.at(edge);
  return part ?? "";
}
