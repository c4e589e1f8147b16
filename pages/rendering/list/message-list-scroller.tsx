// The scrolling list of messages. It stays at the end while new text arrives, until the reader scrolls away.
import { prefersReducedMotion } from "../../ui/reduced-motion.ts";
import "./list.css";
import { ArrowDown } from "lucide-react";
import { type ComponentProps, useEffect } from "react";
import { StickToBottom, useStickToBottomContext } from "use-stick-to-bottom";
import { classNames } from "../../ui/class-names.ts";
import { useSkippedRows } from "./skipped-rows.ts";

/** Gives components inside the list its scrolling element and the functions that keep it at its end. */
export { useStickToBottomContext as useMessageList };
export type MessageList = ReturnType<typeof useStickToBottomContext>;

/** With reduced motion, the list jumps instead of scrolling smoothly. */
export const scrollBehavior = () => (prefersReducedMotion() ? "instant" : "smooth");

export function MessageListScroller({ className, resize, ...props }: ComponentProps<typeof StickToBottom>) {
  return (
    <StickToBottom
      role="log"
      aria-live="off"
      initial="instant"
      resize={resize ?? scrollBehavior()}
      className={classNames("message-list relative min-h-0 flex-1 overflow-hidden", className)}
      {...props}
    />
  );
}

/** The centred column of the list. Each child is a row or a group of rows. */
export function MessageListContent({ className, children, ...props }: ComponentProps<typeof StickToBottom.Content>) {
  const { contentRef } = useStickToBottomContext();
  useSkippedRows(contentRef);
  useFollowsFrame();
  useWheelLeaves();
  return (
    <StickToBottom.Content
      scrollClassName="message-list-scroll"
      className={classNames("message-list-rows mx-auto w-full max-w-(--agent-content-width,100%)", className)}
      {...props}
    >
      {children}
    </StickToBottom.Content>
  );
}

/**
 * Keeps the list at its end when the list itself changes its height, because the library only observes the content. If
 * the list becomes higher, the browser scrolls it, and the library must not mistake this for scrolling by the reader.
 */
function useFollowsFrame(): void {
  const { scrollRef, scrollToBottom, state } = useStickToBottomContext();
  useEffect(() => {
    const list = scrollRef.current;
    if (!list) return;
    let height = list.clientHeight;
    const observer = new ResizeObserver(() => {
      const growth = list.clientHeight - height;
      height = list.clientHeight;
      if (growth > 0) ignoreScrolling(state, growth);
      // This is also needed if the list has become higher. It may have been higher still for a moment, so that the
      // browser has scrolled too far up.
      void scrollToBottom({ animation: "instant", preserveScrollPosition: true });
    });
    observer.observe(list);
    return () => observer.disconnect();
  }, [scrollRef, scrollToBottom, state]);
}

/** Makes the library ignore the next scroll event, in the same way as it does when the content shrinks. */
function ignoreScrolling(state: MessageList["state"], difference: number): void {
  state.resizeDifference = difference;
  requestAnimationFrame(() =>
    setTimeout(() => {
      if (state.resizeDifference === difference) state.resizeDifference = 0;
    }, 1),
  );
}

/**
 * Stops following new text when the reader turns the wheel up. The library doesn't notice this over code and tables, or
 * while the content grows.
 */
function useWheelLeaves(): void {
  const { scrollRef, stopScroll } = useStickToBottomContext();
  useEffect(() => {
    const list = scrollRef.current;
    if (!list) return;
    const onWheel = ({ deltaY, target }: WheelEvent) => {
      if (deltaY >= 0 || list.scrollTop === 0) return;
      // A scrollable element inside the list is scrolled first.
      for (let box = target as Element | null; box && box !== list; box = box.parentElement)
        if (box.scrollTop > 0) return;
      stopScroll();
    };
    list.addEventListener("wheel", onWheel, { passive: true });
    return () => list.removeEventListener("wheel", onWheel);
  }, [scrollRef, stopScroll]);
}

export function ScrollToBottomButton() {
  const { isAtBottom, scrollToBottom } = useStickToBottomContext();
  if (isAtBottom) return null;
  return (
    <button
      type="button"
      aria-label="回到最新内容"
      onClick={() => void scrollToBottom(scrollBehavior())}
      className="-translate-x-1/2 absolute bottom-6.5 left-1/2 grid size-9 place-items-center rounded-full border border-line bg-raised text-ink-soft shadow-menu hover:text-ink"
    >
      <ArrowDown aria-hidden className="size-4" />
    </button>
  );
}
