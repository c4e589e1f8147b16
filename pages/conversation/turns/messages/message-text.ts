// Reads a message's text, its time, the marks in messages that the system has written, and thinking that is part of a
// text.

import type { ContentBlock, SDKMessage, TextBlock, ThinkingBlock } from "@velmora/shared/types/agent-message.ts";
import { WORKFLOW_RESULT_MARKER } from "@velmora/shared/types/workflow.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { trimMessage, withoutMarks } from "@velmora/shared/utils/user-message.ts";

/** Returns the message's blocks, or an empty list if it has none or contains plain text. */
export function getContentBlocks(message: SDKMessage): ContentBlock[] {
  const content: unknown = "message" in message && typeof message.message === "object" ? message.message.content : null;
  return Array.isArray(content) ? content : [];
}

/** Returns null if there is no text block. A text block may be empty. */
export function getMessageText(message: SDKMessage): string | null {
  const texts = contentTexts(getContentBlocks(message));
  return texts.length > 0 ? texts.join("\n") : null;
}

export function getMessageCreatedAt(message: SDKMessage): { createdAt?: number } {
  return typeof message._createdAt === "number" ? { createdAt: message._createdAt } : {};
}

/** Whether a person has written the message. Tool results, for instance, are user messages too. */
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

/** Also removes the marks of scheduled tasks. */
export function stripWorkflowResultMarker(text: string): string {
  return trimMessage(withoutMarks(text));
}

// Thinking inside a text

const OPENING_TAG = /<think>/i;
const THINK_TAGS = /<(\/?)think>/gi;

/**
 * Some models write their thinking between tags in the text. This converts it to separate blocks, as other models send
 * it.
 */
export function expandThinkTags(blocks: ContentBlock[]): ContentBlock[] {
  return blocks.flatMap((block) =>
    block.type === "text" && typeof block.text === "string" && OPENING_TAG.test(block.text)
      ? splitThinkTags(block.text)
      : [block],
  );
}

/**
 * Without a closing tag, the rest of the text is thinking, because more may follow. A closing tag without an opening
 * one is removed.
 */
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
    // Ignores an opening tag inside of thinking, and a closing tag outside of it.
    if (closes !== isThinking) continue;
    finish();
    isThinking = !closes;
  }
  said += text.slice(start);
  finish();
  return blocks;
}
