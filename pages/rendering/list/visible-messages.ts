// Finds the visible messages of a list.
import { type RefObject, useEffect, useEffectEvent, useState } from "react";
import { sameSet } from "../../state/collections.ts";
import { drawNow } from "./gradual-row.tsx";
import { EMPTY_ROW } from "./skipped-rows.ts";

/** The list's scrolling element, and the column of messages in it. */
export interface ListElements {
  scrollRef: RefObject<HTMLElement | null>;
  contentRef: RefObject<HTMLElement | null>;
}

/** Calls `onLook` now, and once in each frame in which the list was scrolled or has changed its size. */
export function useListLook(
  { scrollRef, contentRef }: ListElements,
  onLook: (list: HTMLElement, content: HTMLElement) => void,
) {
  const look = useEffectEvent(onLook);
  useEffect(() => {
    const [list, content] = [scrollRef.current, contentRef.current];
    if (!list || !content) return;
    let frame = 0;
    const soon = () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => look(list, content));
    };
    soon();
    const observer = new ResizeObserver(soon);
    observer.observe(list);
    observer.observe(content);
    list.addEventListener("scroll", soon, { passive: true });
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
      list.removeEventListener("scroll", soon);
    };
  }, [scrollRef, contentRef]);
}

export function useVisibleMessages(elements: ListElements): ReadonlySet<string> {
  const [visible, setVisible] = useState<Set<string>>(new Set());
  useListLook(elements, (list, content) => {
    const { top, bottom } = list.getBoundingClientRect();
    const inSight = new Set(Array.from(rowsBetween(content, top, bottom), (row) => row.dataset.messageId!));
    setVisible((known) => (sameSet(known, inSight) ? known : inSight));
  });
  return visible;
}

const TOLERANCE_PX = 10;

export function useIsScrollable(list: RefObject<HTMLElement | null>): boolean {
  const [isScrollable, setIsScrollable] = useState(false);
  useEffect(() => {
    const root = list.current;
    if (!root) return;
    const measure = () => setIsScrollable(root.scrollHeight - root.clientHeight > TOLERANCE_PX);
    const sizes = new ResizeObserver(measure);
    sizes.observe(root);
    if (root.firstElementChild) sizes.observe(root.firstElementChild);
    return () => sizes.disconnect();
  }, [list]);
  return isScrollable;
}

/** Returns the visible message that is nearest to the middle of the list. */
export function findActiveMessage(list: HTMLElement, visible: ReadonlySet<string>): string | null {
  const middle = list.getBoundingClientRect().top + list.clientHeight / 2;
  let active: string | null = null;
  let nearest = Number.POSITIVE_INFINITY;
  for (const id of visible) {
    const message = findMessage(list, id);
    if (!message) continue;
    const { top, bottom } = message.getBoundingClientRect();
    const distance = Math.max(0, top - middle, middle - bottom);
    if (distance < nearest) [active, nearest] = [id, distance];
  }
  return active;
}

export function findMessage(list: HTMLElement, id: string): HTMLElement | null {
  return list.querySelector(`[data-message-id="${CSS.escape(id)}"]`);
}

/** Returns the message's element, and renders its content first if necessary. */
export function findDrawnMessage(list: HTMLElement, id: string): HTMLElement | null {
  const message = findMessage(list, id);
  if (message) drawNow(message);
  message?.querySelectorAll(EMPTY_ROW).forEach(drawNow);
  return message;
}

/**
 * Returns the first message that isn't completely above the list's upper edge. This is fast enough for every scroll
 * event.
 */
export function findTopMessage(list: HTMLElement, content: Element): HTMLElement | undefined {
  return findRowAt(content, list.getBoundingClientRect().top);
}

/** Returns the first message that ends below `edge`, a position in the window. */
export function findRowAt(box: Element, edge: number): HTMLElement | undefined {
  return rowsBetween(box, edge).next().value;
}

/** Returns the message before this one, which may be in the previous group of rows. */
export function findRowBefore(row: HTMLElement): HTMLElement | undefined {
  const before = row.previousElementSibling ?? row.parentElement?.previousElementSibling?.lastElementChild;
  return before instanceof HTMLElement && before.dataset.messageId ? before : undefined;
}

/** The rows must be ordered from top to bottom, but may be in several nested groups. */
function* rowsBetween(box: Element, top: number, bottom = Number.POSITIVE_INFINITY): Generator<HTMLElement, undefined> {
  let [low, high] = [0, box.children.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (box.children[middle]!.getBoundingClientRect().bottom > top) high = middle;
    else low = middle + 1;
  }
  for (const child of [...box.children].slice(low)) {
    if (child.getBoundingClientRect().top >= bottom) return;
    if (child instanceof HTMLElement && child.dataset.messageId) yield child;
    else yield* rowsBetween(child, top, bottom);
  }
}
