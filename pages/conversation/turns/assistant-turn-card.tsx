// One turn of the agent: its steps behind a line, its answer, what went wrong, and what can be done from here.
import { useAtomValue } from "jotai";
import { GitBranch, Undo2 } from "lucide-react";
import { memo, useMemo } from "react";
import {
  CopyButton,
  MessageAction,
  MessageActions,
  MessageContent,
  MessageHeader,
  MessageItem,
} from "../../rendering/parts/message-frame.tsx";
import { formatMessageTime } from "../../rendering/parts/message-time.ts";
import { getModelDisplayName } from "../../shell/rules/channels.ts";
import { modelChannelsAtom } from "../../shell/state/models.ts";
import { AgentAvatar } from "./agent-avatar.tsx";
import type { AssistantTurn } from "./agent-turn.ts";
import { useConversationActions } from "./conversation-actions.ts";
import { ErrorMessage, ErrorTurn } from "./error-card.tsx";
import { ProcessGroup } from "./process-group.tsx";
import { getMessageKey } from "./row-keys.ts";
import { RunningTimer, RunSummaryLine } from "./run-summary.tsx";
import { TurnBlock } from "./turn-block.tsx";
import {
  collectTurnBlocks,
  hasSucceeded,
  type IndexedBlock,
  joinTexts,
  readTurnUsage,
  segmentTurnBlocks,
} from "./turn-blocks.ts";

export interface AssistantTurnCardProps {
  turn: AssistantTurn;
  /** The present run is still writing it. */
  isLive: boolean;
  /** Counts the time of the run, from its start if that is known. */
  timer?: { startedAt?: number };
  /** The person has stopped it. */
  isStopped: boolean;
}

/** Finished turns keep their object, so they are not drawn again while another one grows. */
export const AssistantTurnCard = memo(({ turn, isLive, timer, isStopped }: AssistantTurnCardProps) => {
  const { blocks, children, failure } = useMemo(() => collectTurnBlocks(turn), [turn]);
  if (blocks.length === 0) return failure ? <ErrorTurn message={failure} /> : null;

  const segments = segmentTurnBlocks(blocks);
  const hasText = blocks.some((block) => block.type === "text" && block.text);
  const { durationMs, usage } = readTurnUsage(turn.turnMessages);
  const renderBlock = ({ block, index }: IndexedBlock) =>
    isShownElsewhere(block) ? null : (
      <TurnBlock
        block={block}
        index={index}
        isLive={isLive}
        isDimmed={hasText && block.type !== "text"}
        childBlocks={block.type === "tool_use" ? children.get(block.id) : undefined}
      />
    );
  return (
    <MessageItem from="assistant">
      <TurnHeader turn={turn} />
      <MessageContent>
        {timer && <RunningTimer startedAt={timer.startedAt} />}
        {!isLive && durationMs !== undefined && (
          <RunSummaryLine
            durationMs={durationMs}
            usage={usage}
            completed={hasSucceeded(turn.turnMessages) && !failure && !isStopped}
          />
        )}
        {segments.map((segment, position) =>
          segment.type === "block" ? (
            <div key={segment.item.index}>{renderBlock(segment.item)}</div>
          ) : (
            <ProcessGroup
              key={`process-${segment.items[0]!.index}`}
              items={segment.items}
              expansionKey={`${getMessageKey(turn)}:process-${segment.items[0]!.index}`}
              isStreaming={isLive}
              isLast={position === segments.length - 1}
              renderBlock={renderBlock}
            />
          ),
        )}
        {failure && <ErrorMessage message={failure} />}
      </MessageContent>
      {!isLive && <TurnActions turn={turn} text={joinTexts(blocks)} isStopped={isStopped} />}
    </MessageItem>
  );
});

/** Tasks of the agent's own list stand beside the conversation. */
function isShownElsewhere(block: IndexedBlock["block"]): boolean {
  return block.type === "tool_use" && (block.name === "TaskCreate" || block.name === "TaskUpdate");
}

export function TurnHeader({ turn: { model, createdAt } }: { turn: Pick<AssistantTurn, "model" | "createdAt"> }) {
  const channels = useAtomValue(modelChannelsAtom);
  return (
    <MessageHeader
      model={model && getModelDisplayName(model, channels)}
      time={createdAt !== undefined && formatMessageTime(createdAt)}
      logo={<AgentAvatar />}
    />
  );
}

function TurnActions({ turn, text, isStopped }: { turn: AssistantTurn; text: string; isStopped: boolean }) {
  const { fork, rewind } = useConversationActions();
  const anchor = turn.assistantMessages.findLast((message) => !message.parent_tool_use_id)?.uuid;
  if (!text && !isStopped && !(anchor && (fork || rewind))) return null;
  return (
    <MessageActions className="pl-[39px]">
      {text && <CopyButton content={text} />}
      {fork && anchor && (
        <MessageAction tooltip="按当前模型从此处分叉" onClick={() => fork(anchor)}>
          <GitBranch />
        </MessageAction>
      )}
      {rewind && anchor && (
        <MessageAction tooltip="回退到此处" onClick={() => rewind(anchor)}>
          <Undo2 />
        </MessageAction>
      )}
      {isStopped && (
        <span className="ml-1.5 rounded-md border border-line px-1.5 py-0.5 text-ink-soft text-xs">已被用户中断</span>
      )}
    </MessageActions>
  );
}
