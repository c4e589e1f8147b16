// Where marks and words stand in a paragraph, and how others are put there.
import {
  childElements,
  closest,
  create,
  descendants,
  type Element,
  insert,
  insertAfter,
  isElement,
  remove,
} from "@velmora/documents/xml.ts";
import { textNodes } from "../shared/rich-text.ts";
import { listFields } from "./fields.ts";

/** Words in a paragraph as it is now. */
export interface Place {
  paragraph: Element;
  from: number;
  to: number;
}

/** Stands for what is put into a text, until it is there. No document contains this character. */
export const PLACE = "\ufdd1";
export const NOTES = ["w:footnoteReference", "w:endnoteReference", "w:commentReference"] as const;
export const FIELD_MARKS = ["w:fldChar", "w:instrText"] as const;

export const written = (texts: readonly Element[]) => texts.map(({ textContent }) => textContent).join("");

export function textsAt(paragraph: Element, from: number, to: number): Element[] {
  let end = 0;
  return textNodes(paragraph, "w").filter((text) => {
    const start = end;
    end += text.textContent!.length;
    return start < to && end > from;
  });
}

/** The parts of a paragraph from one mark to another. */
export function partsBetween(begin: Element, end: Element): Element[] {
  let holder = (closest(begin, "w:r") ?? begin).parentNode!;
  while (!holder.contains(end)) holder = holder.parentNode!;
  const parts = childElements(holder);
  const [first, last] = [begin, end].map((mark) => parts.findIndex((part) => part.contains(mark)));
  return parts.slice(first, last! + 1);
}

export function textsBetween(paragraph: Element, [start, end]: readonly [Element, Element]): Element[] {
  const parts = Array.from(paragraph.getElementsByTagName("*"));
  const inside = new Set(parts.slice(parts.indexOf(start), parts.indexOf(end)));
  return textNodes(paragraph, "w").filter((text) => inside.has(text));
}

/** A field is renewed with all in it, so marks stand beside it. */
export function markRange({ paragraph, from, to }: Place, start: Element, ...ends: Element[]): void {
  // No element can be put before itself.
  [start, ...ends].forEach(remove);
  for (const [marks, place] of [[ends, to] as const, [[start], from] as const]) {
    const isEnd = marks === ends;
    const [text] = isEnd ? textsAt(paragraph, place - 1, place) : textsAt(paragraph, place, place + 1);
    const field = listFields(paragraph).findLast(({ texts }) => texts.includes(text!));
    const edge = field && partsBetween(field.marks[0]!, field.marks.at(-1)!).at(isEnd ? -1 : 0);
    if (edge) {
      const next = isEnd ? edge.nextSibling : edge;
      for (const mark of marks) insert(edge.parentNode!, mark, next);
      continue;
    }
    const all = textNodes(paragraph, "w");
    const left = place - written(all.slice(0, all.indexOf(text!))).length;
    text!.textContent = text!.textContent!.slice(0, left) + PLACE + text!.textContent!.slice(left);
    putIn(paragraph, PLACE, ...marks);
  }
}

/** Replaces a mark in the text with that for which it stands. */
export function putIn(paragraph: Element, mark: string, ...units: Element[]): void {
  const text = textNodes(paragraph, "w").find((node) => node.textContent?.includes(mark))!;
  const run = closest(text, "w:r")!;
  const [before = "", ...after] = text.textContent!.split(mark);
  const rest = run.cloneNode(false) as Element;
  for (const look of childElements(run, "w:rPr")) rest.appendChild(look.cloneNode(true));
  const followers = childElements(run).slice(childElements(run).indexOf(text) + 1);
  rest.appendChild(create(text, "w:t", { "xml:space": "preserve" }, after.join(mark)));
  for (const follower of followers) rest.appendChild(follower);
  text.textContent = before;
  insertAfter(rest, run);
  for (const unit of units) insert(rest.parentNode!, unit, rest);
  for (const half of [run, rest])
    if (!half.textContent && childElements(half).every((part) => isElement(part, "w:rPr") || isElement(part, "w:t")))
      remove(half);
}

/**
 * Removes what may be there only once: the ids of paragraphs, bookmarks, and the marks of what a comment is about. Otherwise,
 * references and comments could end up at the copy.
 */
export function dropIdentity(element: Element): void {
  for (const range of ["bookmark", "commentRange", "moveFromRange", "moveToRange"])
    for (const end of ["Start", "End"]) descendants(element, `w:${range}${end}`).forEach(remove);
  for (const node of [element, ...descendants(element, "w:p"), ...descendants(element, "w:tr")]) {
    for (const { name } of Array.from(node.attributes)) if (/:(paraId|textId)$/.test(name)) node.removeAttribute(name);
  }
}
