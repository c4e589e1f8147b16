// The parts that stored replies and the reply in progress share, and the component for the reply in progress.
import type { ChatToolActivity } from "@velmora/shared/types/chat.ts";
import { useAtomValue } from "jotai";
import { X } from "lucide-react";
import { memo, useState } from "react";
import { MessageMarkdown } from "../rendering/markdown/message-markdown.tsx";
import { useSmoothStreamingText } from "../rendering/markdown/smooth-streaming.ts";
import { KEEP_LINES } from "../rendering/markdown/text-nodes.ts";
import { ElapsedSpinner } from "../rendering/parts/elapsed-spinner.tsx";
import { MessageContent, MessageHeader, MessageItem } from "../rendering/parts/message-frame.tsx";
import { formatMessageTime } from "../rendering/parts/message-time.ts";
import { Reasoning, ReasoningContent, ReasoningTrigger } from "../rendering/parts/reasoning.tsx";
import { BusyNotice, StreamingCursor, ThinkingIndicator } from "../rendering/parts/status-lines.tsx";
import { ToolActivityItem } from "../rendering/tools/tool-activity-item.tsx";
import { getModelDisplayName, getModelProvider } from "../rules/model-channels.ts";
import { modelChannelsAtom } from "../state/models.ts";
import { IconButton } from "../ui/icon-button.tsx";
import { ModelLogo } from "../ui/model-logo.tsx";
import type { ChatStreamState } from "./cells.ts";
import type { OpenChat } from "./open-chat.ts";

/** Aligns the content with the text of the header if the chat is wide enough. */
export const INDENT = "pl-0 @lg/chat:pl-[46px]";

export const ReplyHeader = memo(({ model, time }: { model?: string; time: number }) => {
  const channels = useAtomValue(modelChannelsAtom);
  return (
    <MessageHeader
      model={model && getModelDisplayName(model, channels)}
      time={formatMessageTime(time)}
      logo={
        <span role="img" aria-label={model ?? "AI"} className="grid size-full place-items-center bg-ink/6">
          <ModelLogo modelId={model} provider={model && getModelProvider(model, channels)} className="size-5" />
        </span>
      }
    />
  );
});

/** Chat tools that are shown like a tool of the agent, or with a readable name. */
const SHOWN_AS = new Map([
  ["web_search", "WebSearch"],
  ["suggest_agent_mode", "Velmora模式推荐"],
]);

interface ChatToolActivityListProps {
  activities: readonly ChatToolActivity[];
  isStreaming?: boolean;
}

function isToolRunning(activities: readonly ChatToolActivity[]): boolean {
  return [...new Map(activities.map(({ toolCallId, type }) => [toolCallId, type])).values()].includes("start");
}

/** Shows one row for each call, in the order in which the calls started. */
export const ChatToolActivityList = memo(({ activities, isStreaming = false }: ChatToolActivityListProps) => {
  const calls = [...new Map(activities.map((activity) => [activity.toolCallId, activity])).values()];
  if (calls.length === 0) return null;
  return (
    <div className="-mx-2">
      {calls.map((call, index) => (
        <ToolActivityItem
          key={call.toolCallId}
          toolName={SHOWN_AS.get(call.toolName) ?? call.toolName}
          input={(call.type === "result" && call.input) || {}}
          isCompleted={call.type === "result"}
          {...(call.type === "result" && { result: call.result, isError: call.isError })}
          animate={isStreaming}
          index={index}
        />
      ))}
    </div>
  );
});

export function ContextDivider({ onDelete }: { onDelete(): void }) {
  return (
    <div className="flex items-center gap-2 py-1 text-ink-soft text-xs">
      <hr className="flex-1 border-line border-dashed" />
      <span className="select-none">清除上下文</span>
      <IconButton label="删除分隔线" icon={X} onClick={onDelete} className="size-5 rounded-full [&_svg]:size-3" />
      <hr className="flex-1 border-line border-dashed" />
    </div>
  );
}

/** The reply in progress. Only this part of the list is rendered again for each piece of text. */
export function LiveReply({ chat, isParallelMode = false }: { chat: OpenChat; isParallelMode?: boolean }) {
  const stream = useAtomValue(chat.streamAtom);
  if (!stream || !(stream.streaming || stream.stopping || stream.content || stream.reasoning)) return null;
  return (
    <div data-live-reply>
      <GrowingReply key={stream.startedAt} stream={stream} isParallelMode={isParallelMode} />
      {stream.clearsContext && <ContextDivider onDelete={chat.clearContext} />}
    </div>
  );
}

function GrowingReply({ stream, isParallelMode }: { stream: ChatStreamState; isParallelMode: boolean }) {
  const { streaming: isStreaming, stopping: isStopping, model, startedAt, toolActivities, waiting } = stream;
  const text = useSmoothStreamingText({ content: stream.content, isStreaming }).displayedContent;
  const reasoning = useSmoothStreamingText({ content: stream.reasoning, isStreaming }).displayedContent;
  // The thinking is collapsed when the text starts. If it were still open at the end, the text would jump, because the
  // stored reply shows it collapsed.
  const [isThinkingOpen, setThinkingOpen] = useState<boolean>();
  return (
    <MessageItem from="assistant">
      <ReplyHeader model={model} time={startedAt} />
      <MessageContent className={INDENT}>
        {!isParallelMode && <ChatToolActivityList activities={toolActivities} isStreaming={isStreaming} />}
        {reasoning && (
          <Reasoning isStreaming={isStreaming && !text} open={isThinkingOpen ?? !text} onOpenChange={setThinkingOpen}>
            <ReasoningTrigger />
            <ReasoningContent text={reasoning} />
          </Reasoning>
        )}
        {text && <MessageMarkdown text={text} plugins={KEEP_LINES} />}
        {isStreaming && waiting && <BusyNotice message={waiting.message} until={waiting.until} />}
        {isStreaming && !waiting && !text && !reasoning && <ThinkingIndicator startedAt={startedAt} />}
      </MessageContent>
      {/* Has the same height as the buttons that replace this line when the reply is stored. */}
      <div className={`flex h-7 items-center ${INDENT}`}>
        {isStreaming && text && <StreamingCursor />}
        {isStopping && isToolRunning(toolActivities) && (
          <ElapsedSpinner label="正在停止，等待工具完成..." size="sm" showElapsed={false} />
        )}
      </div>
    </MessageItem>
  );
}
