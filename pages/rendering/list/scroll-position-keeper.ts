// Remembers for each list where the reader was, and returns there when the list is shown again.
import { useLayoutEffect, useRef } from "react";
import { useMessageList } from "./message-list-scroller.tsx";
import { findMessage, findTopMessage } from "./visible-messages.ts";

/** The message at the upper edge, and how far its top is from there. At the end of the list nothing has to be remembered. */
interface Place {
  messageId: string;
  top: number;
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
  const restored = useRef<string>(undefined);
  useLayoutEffect(() => {
    const list = scrollRef.current;
    if (!ready || !list) return;
    let release = () => {};
    if (restored.current !== id) {
      restored.current = id;
      const place = places.get(id);
      if (place) {
        stopScroll();
        release = holdPlace(list, contentRef.current!, place);
      } else {
        void scrollToBottom("instant");
      }
    }
    const record = () => {
      const place = readPlace(list, contentRef.current!);
      if (place) places.set(id, place);
      else places.delete(id);
    };
    list.addEventListener("scroll", record, { passive: true });
    return () => {
      release();
      list.removeEventListener("scroll", record);
    };
  }, [id, ready, scrollRef, contentRef, stopScroll, scrollToBottom]);
  return null;
}

function readPlace(list: HTMLElement, content: Element): Place | undefined {
  if (list.scrollHeight - list.scrollTop - list.clientHeight <= AT_END_PX) return undefined;
  const row = findTopMessage(list, content);
  const edge = list.getBoundingClientRect().top;
  return row && { messageId: row.dataset.messageId!, top: row.getBoundingClientRect().top - edge };
}

/** Goes there at once, and again each time the content changes its height, until the reader moves. */
function holdPlace(list: HTMLElement, content: HTMLElement, { messageId, top }: Place): () => void {
  const row = findMessage(list, messageId);
  if (!row) return () => {};
  const go = () => {
    list.scrollTop += row.getBoundingClientRect().top - list.getBoundingClientRect().top - top;
  };
  go();
  const observer = new ResizeObserver(go);
  observer.observe(content);
  const release = () => {
    observer.disconnect();
    clearTimeout(timer);
    for (const move of MOVES) list.removeEventListener(move, release);
  };
  const timer = setTimeout(release, SETTLING_MS);
  for (const move of MOVES) list.addEventListener(move, release, { passive: true });
  return release;
}
