// What the cards of a conversation read out of a message: its text, its time, the marks that the system leaves in
// messages which it wrote itself, and thinking that a model wrote into its text.

import type { ContentBlock, SDKMessage, TextBlock, ThinkingBlock } from "@velmora/shared/types/agent-message.ts";
import { WORKFLOW_RESULT_MARKER } from "@velmora/shared/types/workflow.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { trimMessage, withoutMarks } from "@velmora/shared/utils/user-message.ts";

/** The message's blocks; empty when it has none, or holds a plain text instead. */
export function getContentBlocks(message: SDKMessage): ContentBlock[] {
  const content: unknown = "message" in message && typeof message.message === "object" ? message.message.content : null;
  return Array.isArray(content) ? content : [];
}

/** Null when there is no text block at all; an empty text counts. */
export function getMessageText(message: SDKMessage): string | null {
  const texts = contentTexts(getContentBlocks(message));
  return texts.length > 0 ? texts.join("\n") : null;
}

export function getMessageCreatedAt(message: SDKMessage): { createdAt?: number } {
  return typeof message._createdAt === "number" ? { createdAt: message._createdAt } : {};
}

/** What a person said, in contrast to tool results and whatever else is sent in the person's place. */
export function isRealUserMessage(message: SDKMessage): boolean {
  return (
    message.type === "user" &&
    !message.parent_tool_use_id &&
    !message.isSynthetic &&
    !getContentBlocks(message).some((block) => block.type === "tool_result") &&
    getMessageText(message) !== null
  );
}

// Marks

export function hasResultMarker(text: string): boolean {
  return withoutMarks(text) !== text;
}

export function isWorkflowResultText(text: string): boolean {
  return text.startsWith(WORKFLOW_RESULT_MARKER);
}

/** Removes the marks of scheduled tasks as well. */
export function stripWorkflowResultMarker(text: string): string {
  return trimMessage(withoutMarks(text));
}

// Thinking inside a text

const OPENING_TAG = /<think>/i;
const THINK_TAGS = /<(\/?)think>/gi;

/** A model that writes its thoughts between tags is shown like one that sends them apart. */
export function expandThinkTags(blocks: ContentBlock[]): ContentBlock[] {
  return blocks.flatMap((block) =>
    block.type === "text" && typeof block.text === "string" && OPENING_TAG.test(block.text)
      ? splitThinkTags(block.text)
      : [block],
  );
}

/** An unclosed tag makes the rest thinking, since more may come. A closing tag without an opening one is dropped. */
export function splitThinkTags(text: string): (TextBlock | ThinkingBlock)[] {
  const blocks: (TextBlock | ThinkingBlock)[] = [];
  let isThinking = false;
  let start = 0;
  let said = "";
  const finish = () => {
    if (isThinking && said.trim()) blocks.push({ type: "thinking", thinking: said.trim() });
    if (!isThinking && said.trim()) blocks.push({ type: "text", text: said });
    said = "";
  };
  for (const tag of text.matchAll(THINK_TAGS)) {
    said += text.slice(start, tag.index);
    start = tag.index + tag[0].length;
    const closes = tag[1] === "/";
    // A second opening tag inside a thought, and a stray closing one, change nothing.
    if (closes !== isThinking) continue;
    finish();
    isThinking = !closes;
  }
  said += text.slice(start);
  finish();
  return blocks;
}
