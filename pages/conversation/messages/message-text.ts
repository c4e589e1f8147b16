// Reads a message's text, its time, the marks in messages that the system has written, and thinking that is part of a
// text.

import type { ContentBlock, SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { WORKFLOW_RESULT_MARKER } from "@velmora/shared/types/workflow.ts";
import { maskCode } from "@velmora/shared/utils/answers/code-spans.ts";
import { readThoughts } from "@velmora/shared/utils/answers/written-thoughts.ts";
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

/** While thoughts are being written, their end is missing. */
const THOUGHTS = /<think>.*?<\/think>|^<think>.*/gims;

/**
 * Some models write their thinking between tags in the text. This converts it to separate blocks, as other models send
 * it. A single tag within a line, or one in code, is what the answer is about.
 */
export function expandThinkTags(blocks: ContentBlock[]): ContentBlock[] {
  return blocks.flatMap((block) => {
    if (block.type !== "text" || !/<think>/i.test(block.text ?? "")) return [block];
    const { thinking: first, text } = readThoughts(block.text);
    const parts: ContentBlock[] = [{ type: "thinking", thinking: first.trim() }];
    let start = 0;
    for (const { 0: tagged, index } of maskCode(text).matchAll(THOUGHTS)) {
      parts.push({ type: "text", text: text.slice(start, index) });
      start = index + tagged.length;
      parts.push({
        type: "thinking",
        thinking: text
          .slice(index, start)
          .replace(/<\/?think>/gi, "")
          .trim(),
      });
    }
    parts.push({ type: "text", text: text.slice(start) });
    return parts.filter((part) => (part.type === "thinking" ? part.thinking : contentTexts([part])[0]?.trim()));
  });
}
