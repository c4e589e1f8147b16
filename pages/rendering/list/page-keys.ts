import { useEffect } from "react";
import { useMessageList } from "./message-list-scroller.tsx";

const CONVERSATIONS = "[data-companion-session], [data-chat]";
/** A little of the page before stays in sight. */
const PAGES: Partial<Record<string, number>> = { PageUp: -0.9, PageDown: 0.9 };

/** Belongs into a list of messages. These keys scroll it from the text field too, but only while that is empty. */
export function PageKeys(): null {
  const { scrollRef, stopScroll } = useMessageList();
  useEffect(() => {
    const list = scrollRef.current;
    const conversation = list?.closest<HTMLElement>(CONVERSATIONS);
    if (!list || !conversation) return undefined;
    const onKeyDown = (event: KeyboardEvent) => {
      const pages = PAGES[event.key];
      const field = event.target as HTMLElement;
      if (!pages || event.shiftKey || event.ctrlKey || event.altKey || event.metaKey || event.isComposing) return;
      if (!field.isContentEditable || field.textContent) return;
      event.preventDefault();
      if (pages < 0) stopScroll();
      list.scrollBy({ top: pages * list.clientHeight });
    };
    conversation.addEventListener("keydown", onKeyDown);
    return () => conversation.removeEventListener("keydown", onKeyDown);
  }, [scrollRef, stopScroll]);
  return null;
}
