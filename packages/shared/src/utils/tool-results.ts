import type { SDKMessage } from "../types/agent-message.ts";

/**
 * How a result begins when an MCP server reports that its tool has failed. The agent loop itself takes such a call for
 * a success.
 */
export const MCP_FAILURE = "MCP tool returned isError=true.";

/**
 * True for a message that carries a tool's result. Such messages have the type "user", though nobody has written them.
 */
export function hasToolResult(message: SDKMessage): boolean {
  const content = message.type === "user" ? message.message?.content : undefined;
  return Array.isArray(content) && content.some((block) => block.type === "tool_result");
}
