// While the reader is in the middle of a long answer, one line above the list says which instruction it answers.
import { useAtomValue } from "jotai";
import { ArrowUp } from "lucide-react";
import { useEffect, useState } from "react";
import { calmly, useMessageList } from "../../rendering/list/message-list-scroller.tsx";
import { findMessage, findTopMessage } from "../../rendering/list/visible-messages.ts";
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
  const stickyId = useStickyMessageId(messages);
  const message = messages.find(({ id }) => id === stickyId);
  const text = maskCodeBlocks(message?.text ?? "")
    .replace(/\s+/g, " ")
    .trim();
  const goBack = () => {
    const list = scrollRef.current;
    const row = list && findMessage(list, stickyId ?? "");
    if (!list || !row) return;
    stopScroll();
    Object.assign(state, { animation: undefined, velocity: 0, accumulated: 0 });
    const top = list.scrollTop + row.getBoundingClientRect().top - list.getBoundingClientRect().top - GAP_PX;
    list.scrollTo({ top: Math.max(0, top), behavior: calmly() });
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

function maskCodeBlocks(text: string): string {
  return text.replace(/```[\s\S]*?```/g, " [code] ");
}

/** The last message of the person that has scrolled out at the top. */
function useStickyMessageId(messages: StickyMessage[]): string | undefined {
  const { scrollRef, contentRef } = useMessageList();
  const [stickyId, setStickyId] = useState<string>();
  useEffect(() => {
    const [list, content] = [scrollRef.current, contentRef.current];
    if (!list || !content) return;
    let frame = 0;
    let lastTop: Element | undefined;
    const choose = () => {
      const top = findTopMessage(list, content);
      if (top && top === lastTop) return;
      lastTop = top;
      // The turn of a row begins with its message, which may be this very row.
      const { messageRole, messageTurn } = top?.dataset ?? {};
      const id = messages[Number(messageTurn) - (messageRole === "user" ? 2 : 1)]?.id;
      const isAbove = id && top && isBefore(findMessage(list, id), top);
      setStickyId(isAbove ? id : undefined);
    };
    const soon = () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(choose);
    };
    choose();
    const observer = new ResizeObserver(soon);
    observer.observe(list);
    observer.observe(content);
    list.addEventListener("scroll", soon, { passive: true });
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
      list.removeEventListener("scroll", soon);
    };
  }, [scrollRef, contentRef, messages]);
  return stickyId;
}

/** What stands before the first message counts as its turn, too. */
function isBefore(row: Element | null, other: Element): boolean {
  return row !== null && (row.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
}
