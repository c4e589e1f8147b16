// The scrolling list of messages. It stays at the newest text until the reader scrolls away from it.
import { prefersReducedMotion } from "../../ui/reduced-motion.ts";
import "./list.css";
import { ArrowDown } from "lucide-react";
import { type ComponentProps, useEffect } from "react";
import { StickToBottom, useStickToBottomContext } from "use-stick-to-bottom";
import { classNames } from "../../ui/class-names.ts";
import { useRestingRows } from "./resting-rows.ts";

/** What pieces inside the list may use: its scrolling element, and the follower. */
export { useStickToBottomContext as useMessageList };
export type MessageList = ReturnType<typeof useStickToBottomContext>;

/** Whoever asked the system for less motion is taken places at once. */
export const calmly = () => (prefersReducedMotion() ? "instant" : "smooth");

export function MessageListScroller({ className, resize, ...props }: ComponentProps<typeof StickToBottom>) {
  return (
    <StickToBottom
      role="log"
      initial="instant"
      resize={resize ?? calmly()}
      className={classNames("message-list relative min-h-0 flex-1 overflow-hidden", className)}
      {...props}
    />
  );
}

/** The centred column of the list. Each of its children is a row, or a box of rows. */
export function MessageListContent({ className, children, ...props }: ComponentProps<typeof StickToBottom.Content>) {
  const { contentRef } = useStickToBottomContext();
  useRestingRows(contentRef);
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
 * Keeps the list at its end when its frame changes height: the follower only watches the content. When the frame grows,
 * the browser scrolls the list, and the follower must not take that for the reader's scrolling.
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
      // Also when it has grown: if it was higher still for a moment, the browser has scrolled too far up.
      void scrollToBottom({ animation: "instant", preserveScrollPosition: true });
    });
    observer.observe(list);
    return () => observer.disconnect();
  }, [scrollRef, scrollToBottom, state]);
}

/** Makes the follower ignore the next scroll event, in the same way as it does itself when the content shrinks. */
function ignoreScrolling(state: MessageList["state"], difference: number): void {
  state.resizeDifference = difference;
  requestAnimationFrame(() =>
    setTimeout(() => {
      if (state.resizeDifference === difference) state.resizeDifference = 0;
    }, 1),
  );
}

/**
 * Stops following when the wheel turns up. The follower doesn't notice this over code and tables, nor while the list
 * grows.
 */
function useWheelLeaves(): void {
  const { scrollRef, stopScroll } = useStickToBottomContext();
  useEffect(() => {
    const list = scrollRef.current;
    if (!list) return;
    const onWheel = ({ deltaY, target }: WheelEvent) => {
      if (deltaY >= 0 || list.scrollTop === 0) return;
      // A scrollable box inside the list scrolls first.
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
      onClick={() => void scrollToBottom(calmly())}
      className="-translate-x-1/2 absolute bottom-6.5 left-1/2 grid size-9 place-items-center rounded-full border border-line bg-raised text-ink-soft shadow-menu hover:text-ink"
    >
      <ArrowDown aria-hidden className="size-4" />
    </button>
  );
}
