// Dragging within a list. The functions' text is sent to the page, so they must not use anything outside themselves
// except for types. Each is called on the node on which another one is dropped, and gets that one and `findEntries`.
import type { Point } from "./script-inputs.ts";

type Find = typeof findEntries;

/** The entries of the list that holds both nodes, and those two in which they lie. Null if they don't share a list. */
export function findEntries(dragged: Node, target: Node) {
  let list = dragged.parentElement;
  while (list && !list.contains(target)) list = list.parentElement;
  const entries = [...(list?.children ?? [])].filter((entry) => entry.checkVisibility());
  const entryOf = (node: Node) => entries.find((entry) => entry.contains(node));
  const [from, to] = [entryOf(dragged), entryOf(target)];

  /** Such as a column of a board, which has entries of its own. */
  function holdsList(entry: Element, node: Node): boolean {
    for (let at = node instanceof Element ? node : node.parentElement!; at !== entry; at = at.parentElement!) {
      const { top, bottom } = at.getBoundingClientRect();
      const isAlike = ({ localName, classList }: Element) =>
        localName === at.localName &&
        classList[0] === at.classList[0] &&
        (classList[0] || /^(?:li|tr)$/.test(localName));
      const isBelow = (other: Element) => {
        const box = other.getBoundingClientRect();
        return box.top >= bottom || box.bottom <= top;
      };
      const siblings = [...at.parentElement!.children];
      if (at.getAttribute("draggable") === "true") return true;
      if (siblings.some((other) => other !== at && isAlike(other) && isBelow(other))) return true;
    }
    return false;
  }

  if (!from || !to || from === to || holdsList(from, dragged) || holdsList(to, target)) return null;
  return { entries, from, to };
}

/** In the middle of an entry, a list can't decide on which side of it the dragged one belongs. */
export function findDropPoint(this: Node, dragged: Node, find: Find): Point | null {
  const found = find(dragged, this);
  if (!found) return null;
  found.to.scrollIntoView({ block: "nearest", inline: "nearest", behavior: "instant" });
  const [from, to] = [found.from.getBoundingClientRect(), found.to.getBoundingClientRect()];
  const isBeside = (box: DOMRect) => box.top < to.bottom && box.bottom > to.top;
  const isInLine = found.entries.some((entry) => entry !== found.to && isBeside(entry.getBoundingClientRect()));
  const element = dragged instanceof Element ? dragged : dragged.parentElement;
  // Where the entry itself goes along with the pointer, it must not reach the next one.
  const beyond = element?.closest("[draggable=true]") ? 0.25 : 0.1;
  const share = (isOn: boolean) => 0.5 + (isOn ? beyond : -beyond);
  const down = isBeside(from) ? 0.5 : share(to.top > from.top);
  const y = to.top + to.height * down;
  if (isInLine) return { x: to.left + to.width * share(isBeside(from) ? to.left > from.left : to.top > from.top), y };
  // Straight up or down, since what is moved sideways goes below another entry in many lists.
  const range = document.createRange();
  range.selectNode(dragged);
  const grip = range.getBoundingClientRect();
  return { x: Math.min(to.left + grip.left + grip.width / 2 - from.left, to.right - 1), y };
}

/** What the entries around the dragged one say, in the order in which they are seen. */
export function tellOrder(this: Node, dragged: Node, find: Find): string[] | null {
  const MAX = { entries: 12, length: 40 };
  const found = find(dragged, this);
  if (!found) return null;
  const placeOf = (entry: Element) => entry.getBoundingClientRect();
  const entries = found.entries.toSorted((one, other) => {
    const [first, second] = [placeOf(one), placeOf(other)];
    const isSameLine = first.top < second.bottom && first.bottom > second.top;
    return isSameLine ? first.left - second.left : first.top - second.top;
  });
  const begin = Math.max(0, Math.min(entries.indexOf(found.from) - MAX.entries / 2, entries.length - MAX.entries));
  return entries.slice(begin, begin + MAX.entries).map((entry) => {
    // biome-ignore lint/performance/useDomNodeTextContent: what a person sees is meant.
    const text = (entry as HTMLElement).innerText || entry.getAttribute("aria-label") || "";
    return text.replace(/\s+/g, " ").trim().slice(0, MAX.length);
  });
}
