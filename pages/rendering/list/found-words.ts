// Scrolls to the words that were found in a message, and highlights them until the next press of the pointer.
import "./found-words.css";
import type { MessageList } from "./message-list-scroller.tsx";
import { goTo } from "./scroll-position-keeper.ts";
import { findDrawnMessage } from "./visible-messages.ts";

const HIGHLIGHT = "velmora-found-words";

/** The text of a message, without its steps and buttons. */
const SAID = ".markdown";

/** The distance from the upper edge of the list, where a banner may cover the text. */
const PLACE_PX = 80;

const clear = (): void => void CSS.highlights.delete(HIGHLIGHT);

export function showFoundWords(list: MessageList, messageId: string, words: string): void {
  const root = list.scrollRef.current;
  const message = root && findDrawnMessage(root, messageId);
  clear();
  if (!message) return;
  const ranges = [...message.querySelectorAll(SAID)].flatMap((text) => findRanges(text, words.trim().toLowerCase()));
  const [first] = ranges;
  const place = first?.startContainer.parentElement;
  // Only the beginning of a long message is shown, so it is expanded if the words are further down.
  const toggle = place
    ?.closest("[data-user-message-content]")
    ?.querySelector<HTMLElement>("button[aria-expanded=false]");
  if (toggle && isCutOff(place!)) toggle.click();
  // The element may be a long paragraph, so the position of the words in it is used.
  const depth = place ? first!.getBoundingClientRect().top - place.getBoundingClientRect().top : 0;
  goTo(list, place ?? message, PLACE_PX - depth);
  if (ranges.length > 0) CSS.highlights.set(HIGHLIGHT, new Highlight(...ranges));
  addEventListener("pointerdown", clear, { once: true, capture: true });
}

/** The words may be spread over several elements, for instance if some of them are bold. */
function findRanges(element: Element, words: string): Range[] {
  const nodes: { node: Text; start: number }[] = [];
  let text = "";
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
    nodes.push({ node, start: text.length });
    text += node.data;
  }
  // Some letters become longer in lower case, which would shift all positions.
  const lower = text.toLowerCase().length === text.length ? text.toLowerCase() : text;
  const ranges: Range[] = [];
  for (let at = words ? lower.indexOf(words) : -1; at >= 0; at = lower.indexOf(words, at + words.length)) {
    const range = document.createRange();
    const [from, to] = [at, at + words.length - 1].map((place) => nodes.findLast(({ start }) => start <= place)!);
    range.setStart(from!.node, at - from!.start);
    range.setEnd(to!.node, at + words.length - to!.start);
    ranges.push(range);
  }
  return ranges;
}

function isCutOff(element: Element): boolean {
  const { bottom } = element.getBoundingClientRect();
  for (let box = element.parentElement; box && !box.matches("[data-user-message-content]"); box = box.parentElement) {
    if (bottom > box.getBoundingClientRect().bottom + 1) return true;
  }
  return false;
}
