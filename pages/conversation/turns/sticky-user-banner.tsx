// While a long answer is being read, a line above the list shows the instruction that it answers.
import { nameMentions } from "@velmora/shared/utils/mention-tokens.ts";
import { useAtomValue } from "jotai";
import { ArrowUp } from "lucide-react";
import { lazy, Suspense, useState } from "react";
import { useMessageList } from "../../rendering/list/message-list-scroller.tsx";
import { goTo } from "../../rendering/list/scroll-position-keeper.ts";
import { findDrawnMessage, findRowAt, findRowBefore, useListLook } from "../../rendering/list/visible-messages.ts";
import { stickyUserMessageAtom } from "../../state/preferences.ts";
import { sessionsByIdAtom } from "../../state/sessions.ts";

/** One for each message of the person, in the order of the list. */
export interface StickyMessage {
  id: string;
  text: string;
  attachments: { filename: string }[];
}

interface StickyUserBannerProps {
  messages: StickyMessage[];
  /** Whether to show a single line, as in the personal edition. Otherwise it is a card above the list. */
  inFlow?: boolean;
}

export function StickyUserBanner(props: StickyUserBannerProps) {
  return useAtomValue(stickyUserMessageAtom) ? <Banner {...props} /> : null;
}

const FloatingUserBanner = lazy(async () => ({
  default: (await import("./floating-user-banner.tsx")).FloatingUserBanner,
}));

const GAP_PX = 24;
const BANNER_PX = 36;
/** In a lower list, as above the agent's question, the banner would cover what the agent has written last. */
const LOWEST_LIST_PX = 200;

function Banner({ messages, inFlow }: StickyUserBannerProps) {
  const messageList = useMessageList();
  const stickyId = useStickyMessageId();
  const message = messages.find(({ id }) => id === stickyId);
  const sessions = useAtomValue(sessionsByIdAtom);
  const goBack = () => {
    const list = messageList.scrollRef.current;
    const row = list && findDrawnMessage(list, stickyId ?? "");
    if (row) goTo(messageList, row, GAP_PX);
  };
  if (!message) return null;
  const masked = maskCodeBlocks(message.text);
  if (!inFlow) {
    return (
      <Suspense>
        <FloatingUserBanner text={masked} attachments={message.attachments} onGoBack={goBack} />
      </Suspense>
    );
  }
  const text = nameMentions(masked, (id) => sessions.get(id)?.title)
    .replace(/\s+/g, " ")
    .trim();
  const attachmentCount = message.attachments.length;
  return (
    <div data-sticky-message-id={stickyId} className="pointer-events-none absolute inset-x-0 top-0 z-5 px-6">
      <div className="pointer-events-auto mx-auto flex h-9 max-w-[calc(var(--agent-content-width)-3rem)] animate-appear items-center gap-3 rounded-b-lg border border-line border-t-0 bg-raised px-3 text-xs shadow-menu">
        <span className="shrink-0 text-ink-soft">{message === messages.at(-1) ? "本轮交代" : "之前交代"}</span>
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

/**
 * Returns the person's message to which the text below the banner belongs, if the message itself is above the visible
 * area.
 */
function useStickyMessageId(): string | undefined {
  const [stickyId, setStickyId] = useState<string>();
  useListLook(useMessageList(), (list, content) => {
    const edge = list.getBoundingClientRect().top;
    let row = findRowAt(content, edge + BANNER_PX);
    while (row && row.dataset.messageRole !== "user") row = findRowBefore(row);
    const isAbove = list.clientHeight >= LOWEST_LIST_PX && row && row.getBoundingClientRect().bottom <= edge;
    setStickyId(isAbove ? row?.dataset.messageId : undefined);
  });
  return stickyId;
}
