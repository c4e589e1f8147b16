// Which messages of a list are on the screen, and whether the list scrolls at all.
import { type RefObject, useEffect, useState } from "react";
import { sameSet } from "../../shell/state/collections.ts";
import { drawNow } from "./gradual-row.tsx";

const MESSAGE = "[data-message-id]";
const idOf = (element: Element) => element.getAttribute("data-message-id")!;

/** In the order in which they came into sight. */
export function useVisibleMessages(list: RefObject<HTMLElement | null>): ReadonlySet<string> {
  const [visible, setVisible] = useState<Set<string>>(new Set());
  useEffect(() => {
    const root = list.current;
    if (!root) return;
    const inSight = new Set<string>();
    const publish = () => setVisible((known) => (sameSet(known, inSight) ? known : new Set(inSight)));
    const sight = new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting } of entries) {
          if (isIntersecting) inSight.add(idOf(target));
          else inSight.delete(idOf(target));
        }
        publish();
      },
      { root },
    );
    const each = (nodes: NodeList, handle: (message: Element) => void) => {
      for (const node of nodes) {
        if (!(node instanceof Element)) continue;
        if (node.matches(MESSAGE)) handle(node);
        for (const message of node.querySelectorAll(MESSAGE)) handle(message);
      }
    };
    // Only what came or went is looked at: the list may be long, and a reply changes it all the time.
    const changes = new MutationObserver((records) => {
      for (const { addedNodes, removedNodes } of records) {
        each(removedNodes, (message) => {
          sight.unobserve(message);
          inSight.delete(idOf(message));
        });
        each(addedNodes, (message) => sight.observe(message));
      }
      publish();
    });
    for (const message of root.querySelectorAll(MESSAGE)) sight.observe(message);
    changes.observe(root, { childList: true, subtree: true });
    return () => {
      sight.disconnect();
      changes.disconnect();
    };
  }, [list]);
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

/** The visible message that is nearest to the middle of the list. */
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

/** For someone who goes there or looks into it: it may have to be drawn first. */
export function findDrawnMessage(list: HTMLElement, id: string): HTMLElement | null {
  const message = findMessage(list, id);
  if (message) drawNow(message);
  return message;
}

/** The first message that reaches below the upper edge of the list. It looks at a few rows only, so it may be asked at each step. */
export function findTopMessage(list: HTMLElement, content: Element): HTMLElement | undefined {
  return findRowAt(content, list.getBoundingClientRect().top);
}

/** The first one that reaches below this line of the window. Children follow each other downwards, whatever boxes they lie in. */
export function findRowAt(box: Element, edge: number): HTMLElement | undefined {
  let [low, high] = [0, box.children.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (box.children[middle]!.getBoundingClientRect().bottom > edge) high = middle;
    else low = middle + 1;
  }
  for (let index = low; index < box.children.length; index++) {
    const child = box.children[index]!;
    const row = child instanceof HTMLElement && child.dataset.messageId ? child : findRowAt(child, edge);
    if (row) return row;
  }
  return undefined;
}
