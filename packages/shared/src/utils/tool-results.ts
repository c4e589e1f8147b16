import type { SDKMessage } from "../types/agent-message.ts";

/** Results of tools come as messages of the user's. Nobody has written those. */
export function hasToolResult(message: SDKMessage): boolean {
  const content = message.type === "user" ? message.message?.content : undefined;
  return Array.isArray(content) && content.some((block) => block.type === "tool_result");
}
