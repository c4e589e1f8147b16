import type { SDKMessage } from "../types/agent-message.ts";

/** Begins the result with which an MCP server says that its tool has failed. To the agent loop such a call has worked. */
export const MCP_FAILURE = "MCP tool returned isError=true.";

/** Results of tools come as messages of the user's. Nobody has written those. */
export function hasToolResult(message: SDKMessage): boolean {
  const content = message.type === "user" ? message.message?.content : undefined;
  return Array.isArray(content) && content.some((block) => block.type === "tool_result");
}
