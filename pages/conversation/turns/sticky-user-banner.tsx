// While the reader is in the middle of a long answer, one line above the list says which instruction it answers.
import { useAtomValue } from "jotai";
import { ArrowUp } from "lucide-react";
import { type RefObject, useEffect, useState } from "react";
import { useMessageList } from "../../rendering/list/message-list-scroller.tsx";
import { stickyUserMessageAtom } from "../../shell/state/preferences.ts";

/** One for each message of the person, in the order of the list. */
export interface StickyMessage {
  id: string;
  text: string;
  attachmentCount: number;
}

interface StickyUserBannerProps {
  messages: StickyMessage[];
}

export function StickyUserBanner({ messages }: StickyUserBannerProps) {
  return useAtomValue(stickyUserMessageAtom) ? <Banner messages={messages} /> : null;
}

const GAP_PX = 24;

function Banner({ messages }: StickyUserBannerProps) {
  const { scrollRef, stopScroll, state } = useMessageList();
  const stickyId = useStickyMessageId(scrollRef, messages);
  const message = messages.find(({ id }) => id === stickyId);
  const text = maskCodeBlocks(message?.text ?? "")
    .replace(/\s+/g, " ")
    .trim();
  const goBack = () => {
    const list = scrollRef.current;
    const row = list?.querySelector(`[data-message-id="${CSS.escape(stickyId ?? "")}"]`);
    if (!list || !row) return;
    stopScroll();
    Object.assign(state, { animation: undefined, velocity: 0, accumulated: 0 });
    const top = list.scrollTop + row.getBoundingClientRect().top - list.getBoundingClientRect().top - GAP_PX;
    list.scrollTo({ top: Math.max(0, top), behavior: "smooth" });
  };
  if (!message) return null;
  const { attachmentCount } = message;
  return (
    <div data-sticky-message-id={stickyId} className="pointer-events-none absolute inset-x-0 top-0 z-5 px-6">
      <div className="pointer-events-auto mx-auto flex h-9 max-w-[calc(var(--agent-content-width)-3rem)] animate-appear items-center gap-3 rounded-b-lg border border-line border-t-0 bg-raised px-3 text-xs shadow-menu">
        <span className="shrink-0 text-ink-soft">本轮交代</span>
        <span className="min-w-0 flex-1 truncate">{text || `已附 ${attachmentCount} 份资料`}</span>
        {text && attachmentCount > 0 && <span className="shrink-0 text-ink-soft">附件 {attachmentCount}</span>}
        <button
          type="button"
          aria-label="回到原消息"
          onClick={goBack}
          className="flex h-6 shrink-0 items-center gap-1 rounded-md px-1.5 text-accent hover:bg-hover"
        >
          回到原文
          <ArrowUp aria-hidden className="size-3.5" />
        </button>
      </div>
    </div>
  );
}

export function maskCodeBlocks(text: string): string {
  return text.replace(/```[\s\S]*?```/g, " [code] ");
}

interface Position {
  id: string;
  bottom: number;
}

/** The last message of the person that has scrolled out at the top. Rows are measured only when something has moved. */
function useStickyMessageId(scrollRef: RefObject<HTMLElement | null>, messages: StickyMessage[]): string | undefined {
  const [stickyId, setStickyId] = useState<string>();
  useEffect(() => {
    const list = scrollRef.current;
    if (!list || messages.length === 0) {
      setStickyId(undefined);
      return;
    }
    let positions: Position[] = [];
    let frame = 0;
    const choose = () => setStickyId(findLastAbove(positions, list.scrollTop)?.id);
    const measure = () => {
      const top = list.getBoundingClientRect().top - list.scrollTop;
      positions = userRows(list).map((row) => ({
        id: row.dataset.messageId!,
        bottom: row.getBoundingClientRect().bottom - top,
      }));
      choose();
    };
    const soon = (step: () => void) => () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(step);
    };
    measure();
    const observer = new ResizeObserver(soon(measure));
    observer.observe(list);
    const last = userRows(list).at(-1);
    for (const row of list.querySelectorAll("[data-message-id]")) {
      observer.observe(row);
      if (row === last) break;
    }
    const onScroll = soon(choose);
    list.addEventListener("scroll", onScroll, { passive: true });
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
      list.removeEventListener("scroll", onScroll);
    };
  }, [scrollRef, messages]);
  return stickyId;
}

function userRows(list: HTMLElement): HTMLElement[] {
  return [...list.querySelectorAll<HTMLElement>('[data-message-role="user"][data-message-id]')];
}

export function findLastAbove(positions: Position[], scrollTop: number): Position | undefined {
  let [low, high] = [0, positions.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (positions[middle]!.bottom < scrollTop) low = middle + 1;
    else high = middle;
  }
  return positions[low - 1];
}
