// Remembers for each list where the reader was, and returns there when the list is shown again.
import { useEffectEvent, useLayoutEffect } from "react";
import { onSessionForgotten } from "../../state/session-cells.ts";
import { hasEmptyRows } from "./gradual-row.tsx";
import { calmly, type MessageList, useMessageList } from "./message-list-scroller.tsx";
import { findMessage, findTopMessage } from "./visible-messages.ts";

/** How far something is below the upper edge of the list, and which child of the box before it is meant. */
interface Step {
  child: number;
  top: number;
}

/**
 * The message at the upper edge, and the way down to the words there: what stands above them in the same message may
 * get its height late. At the end of the list nothing has to be remembered.
 */
interface Place {
  messageId: string;
  top: number;
  steps: Step[];
}

/** By list id, which is that of a session or a chat. */
const places = new Map<string, Place>();
onSessionForgotten((_set, id) => void places.delete(id));

/** The message to which the reader will return; undefined at the end of the list. */
export const getRememberedMessage = (id: string) => places.get(id)?.messageId;

const AT_END_PX = 5;
/** Diagrams, pictures and coloured code get their height late. */
const SETTLING_MS = 10_000;
const MOVES = ["wheel", "pointerdown", "keydown"] as const;

interface ScrollPositionKeeperProps {
  id: string;
  /** The list has drawn the messages of this id. */
  ready: boolean;
}

/** Stands behind the content of the list, which must be there first. */
export function ScrollPositionKeeper({ id, ready }: ScrollPositionKeeperProps): null {
  const messageList = useMessageList();
  const { scrollRef, contentRef, scrollToBottom } = messageList;
  const returnToPlace = useEffectEvent((place: Place) => holdPlace(messageList, place));
  useLayoutEffect(() => {
    const [list, content] = [scrollRef.current, contentRef.current];
    if (!ready || !list || !content) return;
    shownIds.set(list, id);
    const place = places.get(id);
    if (!place || !returnToPlace(place)) void scrollToBottom("instant");
    const record = () => {
      // While the list is scrolling to a place, that place is the one to remember.
      if (holds.has(list)) return;
      const now = readPlace(list, content);
      if (now) places.set(id, now);
      else places.delete(id);
    };
    list.addEventListener("scroll", record, { passive: true });
    return () => {
      letGo(list);
      list.removeEventListener("scroll", record);
    };
  }, [id, ready, scrollRef, contentRef, scrollToBottom]);
  return null;
}

/** By scrolling element: a chat may stand beside a session. */
const shownIds = new WeakMap<HTMLElement, string>();

function readPlace(list: HTMLElement, content: Element): Place | undefined {
  if (list.scrollHeight - list.scrollTop - list.clientHeight <= AT_END_PX) return undefined;
  const row = findTopMessage(list, content);
  if (!row) return undefined;
  const edge = list.getBoundingClientRect().top;
  let box: Element = row;
  while (box.getBoundingClientRect().top < edge) {
    const next = [...box.children].find((child) => child.getBoundingClientRect().bottom > edge);
    if (!next) break;
    box = next;
  }
  return describePlace(row, box, edge);
}

/** `edge` is the height in the window at which the upper edge of the list is, or will be. */
function describePlace(row: HTMLElement, target: Element, edge: number): Place {
  const steps: Step[] = [];
  for (let box = target; box !== row; box = box.parentElement!) {
    const child = [...box.parentElement!.children].indexOf(box);
    steps.unshift({ child, top: box.getBoundingClientRect().top - edge });
  }
  return { messageId: row.dataset.messageId!, top: row.getBoundingClientRect().top - edge, steps };
}

/** For each list that is being scrolled to a place: the function that ends this. */
const holds = new WeakMap<HTMLElement, () => void>();
const letGo = (list: HTMLElement | null) => list && holds.get(list)?.();

/**
 * Scrolls to the place, and again whenever the content changes its height, until the reader does something. False if
 * there is no such place.
 */
function holdPlace(
  { scrollRef, contentRef, stopScroll }: MessageList,
  place: Place,
  behavior?: ScrollBehavior,
): boolean {
  const [list, content] = [scrollRef.current!, contentRef.current!];
  const row = findMessage(list, place.messageId);
  if (!row) return false;
  const go = (how: ScrollBehavior = "instant") => {
    let [box, top]: [Element, number] = [row, place.top];
    for (const step of place.steps) {
      const child = box.children[step.child];
      if (!child) break;
      [box, top] = [child, step.top];
    }
    stopScroll();
    list.scrollBy({ top: box.getBoundingClientRect().top - list.getBoundingClientRect().top - top, behavior: how });
  };
  letGo(list);
  go(behavior);
  const height = content.offsetHeight;
  let hasGrown = false;
  const observer = new ResizeObserver(() => {
    hasGrown ||= content.offsetHeight !== height;
    if (hasGrown) go();
  });
  observer.observe(content);
  const end = () => {
    holds.delete(list);
    observer.disconnect();
    clearTimeout(timer);
    for (const move of MOVES) window.removeEventListener(move, end, { capture: true });
  };
  const timer = setTimeout(end, SETTLING_MS);
  // Listens on the window, since a control beside the list may also scroll it elsewhere.
  for (const move of MOVES) window.addEventListener(move, end, { passive: true, capture: true });
  holds.set(list, end);
  return true;
}

/** Leads the reader to a message or something in it, which is then so many pixels below the upper edge of the list. */
export function goTo(messageList: MessageList, target: Element, top: number): void {
  const row = target.closest<HTMLElement>("[data-message-id]");
  if (!row) return;
  const place = describePlace(row, target, target.getBoundingClientRect().top - top);
  stopFollowing(messageList);
  const id = shownIds.get(messageList.scrollRef.current!);
  // No smooth scrolling past empty rows: there is nothing to see, and their heights change on the way.
  if (holdPlace(messageList, place, hasEmptyRows() ? "instant" : calmly()) && id) places.set(id, place);
}

/** Call this before scrolling the list without its follower. */
export function stopFollowing({ state, stopScroll }: MessageList): void {
  stopScroll();
  Object.assign(state, { animation: undefined, velocity: 0, accumulated: 0 });
}

/** Leads to the newest text, which then stays in sight. */
export function goToEnd({ scrollRef, scrollToBottom }: MessageList): void {
  letGo(scrollRef.current);
  void scrollToBottom("instant");
}
