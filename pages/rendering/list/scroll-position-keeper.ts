// Remembers for each list how far from its end the reader was, and returns there when the list is shown again.
import { useLayoutEffect, useRef } from "react";
import { useMessageList } from "./message-list-scroller.tsx";

/** By list id, as long as the page lives. */
const distances = new Map<string, number>();

const AT_END_PX = 5;

interface ScrollPositionKeeperProps {
  id: string;
  /** The list has drawn the messages of this id. */
  ready: boolean;
}

export function ScrollPositionKeeper({ id, ready }: ScrollPositionKeeperProps): null {
  const { scrollRef, stopScroll, scrollToBottom } = useMessageList();
  const restored = useRef<string>(undefined);
  useLayoutEffect(() => {
    const list = scrollRef.current;
    if (!ready || !list) return;
    let frame = 0;
    if (restored.current !== id) {
      restored.current = id;
      const distance = distances.get(id) ?? 0;
      const restore = () => {
        list.scrollTop = Math.max(0, list.scrollHeight - list.clientHeight - distance);
      };
      if (distance > AT_END_PX) {
        stopScroll();
        restore();
        // By then, what is measured late has its height.
        frame = requestAnimationFrame(restore);
      } else {
        void scrollToBottom("instant");
      }
    }
    const record = () => void distances.set(id, list.scrollHeight - list.scrollTop - list.clientHeight);
    list.addEventListener("scroll", record, { passive: true });
    return () => {
      cancelAnimationFrame(frame);
      list.removeEventListener("scroll", record);
    };
  }, [id, ready, scrollRef, stopScroll, scrollToBottom]);
  return null;
}
