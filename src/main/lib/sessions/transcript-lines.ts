// What a line of a transcript is.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";

/** The text of a message that a person has written; undefined for every other line. */
export function userTextOf(line: SDKMessage | undefined): string | undefined {
  if (line?.type !== "user" || line.parent_tool_use_id || line.isSynthetic) return undefined;
  const { content } = line.message;
  if (typeof content === "string") return content;
  if (content.some((block) => block.type === "tool_result")) return undefined;
  return content.map((block) => (block.type === "text" ? block.text : "")).join("");
}

/** Something that the model has said, and not the card of a failure. */
export function isReply(line: SDKMessage | undefined): boolean {
  return line?.type === "assistant" && !line.error;
}
