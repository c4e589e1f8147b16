import type { SDKUserMessage } from "../types/agent-message.ts";

/** Without what is empty around it. The first line of pasted code keeps its indentation. */
export const trimMessage = (message: string): string => message.replace(/^(?:[^\S\n]*\n)+/, "").trimEnd();

const QUOTES = /<(quoted_file|quoted_context)[^>]*>[\s\S]*?<\/\1>\s*/g;

/** What the person wrote beside the quotes of a message. */
export const withoutQuotes = (message: string): string => message.replace(QUOTES, "").trim();

/** What a person has just written, as a transcript keeps it. */
export function createUserMessage(text: string, uuid: string): SDKUserMessage {
  return {
    type: "user",
    uuid,
    message: { content: [{ type: "text", text }] },
    parent_tool_use_id: null,
    _createdAt: Date.now(),
  };
}
