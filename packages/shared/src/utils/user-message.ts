import type { SDKUserMessage } from "../types/agent-message.ts";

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
