// Remembers the scroll position of each list, and restores it when the list is shown again.
import { useEffectEvent, useLayoutEffect } from "react";
import { onSessionForgotten } from "../../state/session-cells.ts";
import { hasEmptyRows } from "./gradual-row.tsx";
import { type MessageList, scrollBehavior, useMessageList } from "./message-list-scroller.tsx";
import { findMessage, findTopMessage } from "./visible-messages.ts";

/**
 * A step on the way from a message's element to a position in it: the index of the child element, and the distance of
 * that child from the list's upper edge.
 */
interface Step {
  child: number;
  top: number;
}

/**
 * The message at the list's upper edge, and the path to the element that is visible there. The path is needed because
 * content above it in the same message may get its height later. Lists that are at their end aren't stored.
 */
interface Place {
  messageId: string;
  top: number;
  steps: Step[];
}

/** By the id of the session or chat. */
const places = new Map<string, Place>();
onSessionForgotten((_set, id) => void places.delete(id));

/** The id of the message to which the list will return, or undefined if the list was at its end. */
export const getRememberedMessage = (id: string) => places.get(id)?.messageId;

const AT_END_PX = 5;
/** How long to correct the position, because diagrams, pictures and coloured code get their height late. */
const SETTLING_MS = 10_000;
const MOVES = ["wheel", "pointerdown", "keydown"] as const;

interface ScrollPositionKeeperProps {
  id: string;
  /** Whether the messages of this id are rendered. */
  ready: boolean;
}

/** Must be rendered after the list's content, which has to exist first. */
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
      // While the list is scrolling to a place, `places` already contains it.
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

/** The id that each list shows. There may be several lists, because a chat can be open beside a session. */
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

/** `edge` is the position in the window at which the list's upper edge is, or will be. */
function describePlace(row: HTMLElement, target: Element, edge: number): Place {
  const steps: Step[] = [];
  for (let box = target; box !== row; box = box.parentElement!) {
    const child = [...box.parentElement!.children].indexOf(box);
    steps.unshift({ child, top: box.getBoundingClientRect().top - edge });
  }
  return { messageId: row.dataset.messageId!, top: row.getBoundingClientRect().top - edge, steps };
}

/** For each list that is kept at a place: the function that ends this. */
const holds = new WeakMap<HTMLElement, () => void>();
const letGo = (list: HTMLElement | null) => list && holds.get(list)?.();

/**
 * Scrolls to the place, and again whenever the content's height changes, until the reader uses the pointer or a key.
 * Returns false if the message doesn't exist.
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
  // Listens on the window, because controls beside the list can also scroll it.
  for (const move of MOVES) window.addEventListener(move, end, { passive: true, capture: true });
  holds.set(list, end);
  return true;
}

/** Scrolls to a message or an element in it, so that it is `top` pixels below the list's upper edge. */
export function goTo(messageList: MessageList, target: Element, top: number): void {
  const row = target.closest<HTMLElement>("[data-message-id]");
  if (!row) return;
  const place = describePlace(row, target, target.getBoundingClientRect().top - top);
  stopFollowing(messageList);
  const id = shownIds.get(messageList.scrollRef.current!);
  // Doesn't scroll smoothly past rows that aren't rendered, because they are empty and their heights change.
  if (holdPlace(messageList, place, hasEmptyRows() ? "instant" : scrollBehavior()) && id) places.set(id, place);
}

/** To be called before scrolling the list directly. */
export function stopFollowing({ state, stopScroll }: MessageList): void {
  stopScroll();
  Object.assign(state, { animation: undefined, velocity: 0, accumulated: 0 });
}

/** Scrolls to the end of the list, which then follows new text. */
export function goToEnd({ scrollRef, scrollToBottom }: MessageList): void {
  letGo(scrollRef.current);
  void scrollToBottom("instant");
}
