// A block of a turn: a text, thinking, or a tool call with everything that belongs to it.
import type { ContentBlock } from "@velmora/shared/types/agent-message.ts";
import { withoutImageMarkers } from "@velmora/shared/utils/generated-images.ts";
import { memo } from "react";
import { MessageMarkdown } from "../../../rendering/markdown/message-markdown.tsx";
import { useSmoothStreamingText } from "../../../rendering/markdown/smooth-streaming.ts";
import { KEEP_LINES } from "../../../rendering/markdown/text-nodes.ts";
import { SubagentCall } from "./subagent-call.tsx";
import { ToolCall } from "./tool-call.tsx";

export interface TurnBlockProps {
  block: ContentBlock;
  /** The index in the turn. In a live turn, the first rows appear one after another. */
  index: number;
  /** Whether the turn belongs to the current run. */
  isLive: boolean;
  /** Whether the turn has an answer, and this block isn't part of it. */
  isDimmed?: boolean;
  /** The blocks that belong to this call. */
  childBlocks?: ContentBlock[];
}

/** Compares the blocks by content, because those of a live turn are often new objects with the same content. */
export const TurnBlock = memo(DrawnBlock, (a, b) => {
  const { block: oldBlock, ...oldProps } = a;
  const { block: newBlock, ...newProps } = b;
  return (
    hasSameText(oldBlock, newBlock) &&
    (Object.keys(newProps) as (keyof typeof newProps)[]).every((key) => Object.is(oldProps[key], newProps[key]))
  );
});

function hasSameText(a: ContentBlock, b: ContentBlock): boolean {
  if (a === b) return true;
  if (a.type === "text" && b.type === "text") return a.text === b.text;
  return a.type === "thinking" && b.type === "thinking" && a.thinking === b.thinking;
}

function DrawnBlock({ block, index, isLive, isDimmed, childBlocks = [] }: TurnBlockProps) {
  switch (block.type) {
    case "text":
      return block.text ? <TurnText text={withoutImageMarkers(block.text)} isLive={isLive} /> : null;
    case "thinking":
      return block.thinking ? <Thinking text={block.thinking} isLive={isLive} /> : null;
    case "tool_use": {
      const steps = childBlocks.map((child, position) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: blocks keep their order
        <TurnBlock key={position} block={child} index={position} isLive={isLive} isDimmed />
      ));
      if (block.name !== "Agent" && block.name !== "Task") {
        return (
          <ToolCall call={block} index={index} isLive={isLive} isDimmed={isDimmed}>
            {steps}
          </ToolCall>
        );
      }
      const calls = childBlocks.filter(({ type }) => type === "tool_use").length;
      return (
        <SubagentCall call={block} isLive={isLive} stepCount={calls}>
          {steps}
        </SubagentCall>
      );
    }
    default:
      return null;
  }
}

function TurnText({ text, isLive }: { text: string; isLive: boolean }) {
  const { displayedContent } = useSmoothStreamingText({ content: text, isStreaming: isLive });
  return <MessageMarkdown text={displayedContent} plugins={KEEP_LINES} />;
}

function Thinking({ text, isLive }: { text: string; isLive: boolean }) {
  const { displayedContent } = useSmoothStreamingText({ content: text, isStreaming: isLive });
  return (
    <div data-agent-thinking-block="">
      <div data-agent-thinking-content="" className="text-ink-soft [&_*]:font-normal">
        <MessageMarkdown text={displayedContent} plugins={KEEP_LINES} className="text-[0.87em]" />
      </div>
    </div>
  );
}
