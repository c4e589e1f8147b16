import type { SDKMessage, SDKUserMessage } from "../types/agent-message.ts";
import { hasToolResult } from "./tool-results.ts";

/** Without what is empty around it. The first line of pasted code keeps its indentation. */
export const trimMessage = (message: string): string => message.replace(/^(?:[^\S\n]*\n)+/, "").trimEnd();

const MARKS = /\n?<!--[A-Z]+_(?:SCHEDULED_RUN|WORKFLOW_RESULT)-->/g;

/** Without the marks by which the program knows the messages that it has sent itself. */
export const withoutMarks = (message: string): string => message.replace(MARKS, "");

const QUOTES = /<(quoted_file|quoted_context)[^>]*>[\s\S]*?<\/\1>\s*/g;

/** What the person wrote beside the quotes of a message. */
export const withoutQuotes = (message: string): string => message.replace(QUOTES, "").trim();

/** True for what somebody has written. The results of tools have the type "user", too. */
export const isFromPerson = (message: SDKMessage): boolean => message.type === "user" && !hasToolResult(message);

/** When a message was said. */
export const saidAt = (message: SDKMessage): number =>
  (message.type === "user" && message._writtenAt) || (message._createdAt ?? 0);

/** What a person has just written, as a transcript keeps it. `writtenAt` is for one that has waited since. */
export function createUserMessage(text: string, uuid: string, writtenAt?: number): SDKUserMessage {
  return {
    type: "user",
    uuid,
    message: { content: [{ type: "text", text }] },
    parent_tool_use_id: null,
    _createdAt: Date.now(),
    ...(writtenAt && { _writtenAt: writtenAt }),
  };
}
