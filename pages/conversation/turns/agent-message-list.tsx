import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { useMemo, useRef } from "react";
import { StickToBottom } from "use-stick-to-bottom";
import type { AgentTurn } from "./agent-turn.ts";
import { mergeMessages } from "./merge-messages.ts";
import { expandThinkTags, getContentBlocks, getMessageText } from "./message-text.ts";
import { getMessageKey } from "./row-keys.ts";
import { EMPTY_GROUPING_CACHE, groupTurnsIncrementally } from "./turn-cache.ts";

interface AgentMessageListProps {
  storedMessages: SDKMessage[];
  liveMessages: SDKMessage[];
  isLoaded: boolean;
  isRunning: boolean;
  sessionModelId?: string;
}

export function AgentMessageList(props: AgentMessageListProps) {
  const { storedMessages, liveMessages, isLoaded, isRunning, sessionModelId } = props;
  const cache = useRef(EMPTY_GROUPING_CACHE);
  const messages = useMemo(() => mergeMessages(storedMessages, liveMessages), [storedMessages, liveMessages]);
  const turns = useMemo(() => {
    const grouped = groupTurnsIncrementally(messages, sessionModelId, isRunning, cache.current);
    cache.current = grouped.cache;
    return grouped.groups;
  }, [messages, sessionModelId, isRunning]);
  return (
    <StickToBottom className="min-h-0 flex-1 overflow-hidden" resize="instant" initial="instant">
      <StickToBottom.Content className="flex min-h-full flex-col gap-5 px-6 py-8">
        {isLoaded && turns.length === 0 && <p className="m-auto text-ink-soft text-xl">今天从哪件事开始？</p>}
        {turns.map((turn) => (
          <PlainTurn key={getMessageKey(turn)} turn={turn} />
        ))}
      </StickToBottom.Content>
    </StickToBottom>
  );
}

function PlainTurn({ turn }: { turn: AgentTurn }) {
  if (turn.type === "system") return null;
  if (turn.type === "user") {
    return (
      <p className="reading-text max-w-[80%] self-end whitespace-pre-wrap break-words rounded-lg bg-hover px-4 py-2">
        {getMessageText(turn.message)}
      </p>
    );
  }
  const blocks = turn.assistantMessages.flatMap((message) => expandThinkTags(getContentBlocks(message)));
  const lines = blocks.flatMap((block) =>
    block.type === "text" ? [block.text] : block.type === "tool_use" ? [`· ${block.name}`] : [],
  );
  return <p className="reading-text whitespace-pre-wrap break-words">{lines.join("\n")}</p>;
}
