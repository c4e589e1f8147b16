// A chat in two columns, with the person's messages on the left and the replies on the right. Each divider starts a new
// pair of columns.
import { useAtomValue } from "jotai";
import { Fragment, useEffect, useMemo } from "react";
import { GradualRow } from "../rendering/list/gradual-row.tsx";
import { MessageListContent, MessageListScroller } from "../rendering/list/message-list-scroller.tsx";
import { inChunks } from "../rendering/list/row-chunks.tsx";
import { busyConversationIdsAtom } from "./cells.ts";
import { ChatMessageItem } from "./chat-message-item.tsx";
import type { OpenChat } from "./open-chat.ts";
import { ContextDivider, LiveReply } from "./reply-parts.tsx";
import { type Segment, type ShownMessage, splitMessagesAtDividers } from "./shown-messages.ts";

const NO_MESSAGES: Segment = { userMessages: [], assistantMessages: [] };

export function SideBySideView({ chat }: { chat: OpenChat }) {
  const { messages, hasMore } = useAtomValue(chat.shownAtom);
  const dividers = useAtomValue(chat.dividersAtom);
  const segments = useMemo(() => splitMessagesAtDividers(messages, dividers), [messages, dividers]);
  useEffect(() => {
    if (hasMore) void chat.loadEarlier();
  }, [chat, hasMore]);
  const shown = segments.length > 0 ? segments : [NO_MESSAGES];
  return (
    <MessageListScroller resize="instant">
      <MessageListContent className="flex min-h-full flex-col px-1 pb-2 *:mt-0!">
        {shown.map(({ userMessages, assistantMessages, dividerMessageId }, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the last segment only gets its divider later
          <Fragment key={position}>
            <div className="flex min-h-72 flex-1 divide-x divide-line">
              <SideBySideColumn chat={chat} messages={userMessages} emptyText="暂无用户消息" />
              <SideBySideColumn
                chat={chat}
                messages={assistantMessages}
                emptyText="暂无助手回复"
                hasLiveReply={position === shown.length - 1}
              />
            </div>
            {dividerMessageId && <ContextDivider onDelete={() => chat.deleteDivider(dividerMessageId)} />}
          </Fragment>
        ))}
      </MessageListContent>
    </MessageListScroller>
  );
}

interface SideBySideColumnProps {
  chat: OpenChat;
  messages: ShownMessage[];
  emptyText: string;
  hasLiveReply?: boolean;
}

const URGENT_ROWS = 5;

/** Scrolls separately, and follows the newest text. */
function SideBySideColumn({ chat, messages, emptyText, hasLiveReply = false }: SideBySideColumnProps) {
  const editingId = useAtomValue(chat.editingIdAtom);
  const isBusy = useAtomValue(busyConversationIdsAtom).has(chat.id);
  if (messages.length === 0 && !(hasLiveReply && isBusy)) {
    return <p className="grid w-1/2 place-items-center text-ink-soft text-xs">{emptyText}</p>;
  }
  const rows = messages.map((message, position) => (
    <GradualRow
      key={message.rowKey ?? message.id}
      // By this, a screen reader's text finds the reply.
      data-message-id={message.role === "assistant" ? message.id : undefined}
      isUrgent={position >= messages.length - URGENT_ROWS}
    >
      <ChatMessageItem chat={chat} message={message} isInlineEditing={message.id === editingId} isParallelMode />
    </GradualRow>
  ));
  return (
    <div className="relative w-1/2">
      <MessageListScroller resize="instant" className="absolute inset-0">
        <MessageListContent className="px-2.5 py-2">
          {inChunks(rows)}
          {hasLiveReply && <LiveReply chat={chat} isParallelMode />}
        </MessageListContent>
      </MessageListScroller>
    </div>
  );
}
