// Remembers for each list where the reader was, and returns there when the list is shown again.
import { useLayoutEffect } from "react";
import { hasEmptyRows } from "./gradual-row.tsx";
import { calmly, type MessageList, useMessageList } from "./message-list-scroller.tsx";
import { findMessage, findTopMessage } from "./visible-messages.ts";

/** How far something is below the upper edge of the list, and which child of the box before it is meant. */
interface Step {
  child: number;
  top: number;
}

/**
 * The message at the upper edge, and the way down to the words there: what stands above them in the same message may get its height
 * late. At the end of the list nothing has to be remembered.
 */
interface Place {
  messageId: string;
  top: number;
  steps: Step[];
}

/** By list id, as long as the page lives. */
const places = new Map<string, Place>();

/** The message to which the reader will return; undefined at the end of the list. */
export const getRememberedMessage = (id: string) => places.get(id)?.messageId;

const AT_END_PX = 5;
/** Diagrams, pictures and coloured code get their height late. */
const SETTLING_MS = 3000;
const MOVES = ["wheel", "pointerdown", "keydown"] as const;

interface ScrollPositionKeeperProps {
  id: string;
  /** The list has drawn the messages of this id. */
  ready: boolean;
}

/** Stands behind the content of the list, which must be there first. */
export function ScrollPositionKeeper({ id, ready }: ScrollPositionKeeperProps): null {
  const { scrollRef, contentRef, stopScroll, scrollToBottom } = useMessageList();
  useLayoutEffect(() => {
    const [list, content] = [scrollRef.current, contentRef.current];
    if (!ready || !list || !content) return;
    const place = places.get(id);
    if (place && holdPlace(list, content, place)) stopScroll();
    else void scrollToBottom("instant");
    const record = () => {
      // Until it is reached, the place is still the old one.
      if (letGo) return;
      const now = readPlace(list, content);
      if (now) places.set(id, now);
      else places.delete(id);
    };
    list.addEventListener("scroll", record, { passive: true });
    return () => {
      letGo?.();
      list.removeEventListener("scroll", record);
    };
  }, [id, ready, scrollRef, contentRef, stopScroll, scrollToBottom]);
  return null;
}

function readPlace(list: HTMLElement, content: Element): Place | undefined {
  if (list.scrollHeight - list.scrollTop - list.clientHeight <= AT_END_PX) return undefined;
  const row = findTopMessage(list, content);
  if (!row) return undefined;
  const edge = list.getBoundingClientRect().top;
  const steps: Step[] = [];
  let box: Element = row;
  let top = row.getBoundingClientRect().top - edge;
  const place = { messageId: row.dataset.messageId!, top, steps };
  while (top < 0) {
    const child = [...box.children].findIndex((candidate) => candidate.getBoundingClientRect().bottom > edge);
    if (child < 0) break;
    box = box.children[child]!;
    top = box.getBoundingClientRect().top - edge;
    steps.push({ child, top });
  }
  return place;
}

/** While the list returns to a place: ends that. */
let letGo: (() => void) | undefined;

/** Goes there at once, and again each time the content changes its height, until the reader moves. False if there is no such place. */
function holdPlace(list: HTMLElement, content: HTMLElement, place: Place): boolean {
  const row = findMessage(list, place.messageId);
  if (!row) return false;
  const go = () => {
    let [box, top]: [Element, number] = [row, place.top];
    for (const step of place.steps) {
      const child = box.children[step.child];
      if (!child) break;
      [box, top] = [child, step.top];
    }
    list.scrollTop += box.getBoundingClientRect().top - list.getBoundingClientRect().top - top;
  };
  go();
  const observer = new ResizeObserver(go);
  observer.observe(content);
  const end = () => {
    letGo = undefined;
    observer.disconnect();
    clearTimeout(timer);
    for (const move of MOVES) list.removeEventListener(move, end);
  };
  const timer = setTimeout(end, SETTLING_MS);
  for (const move of MOVES) list.addEventListener(move, end, { passive: true });
  letGo = end;
  return true;
}

/** For whoever leads to another place: nothing else moves the list from now on. The answer says how to go there. */
export function takeOver({ stopScroll, state }: MessageList): ScrollBehavior {
  letGo?.();
  stopScroll();
  Object.assign(state, { animation: undefined, velocity: 0, accumulated: 0 });
  // On the way past empty rows there is nothing to see, and their heights change.
  return hasEmptyRows() ? "instant" : calmly();
}
