// Tells the kinds of lines in a transcript apart.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { hasToolResult } from "@velmora/shared/utils/tool-results.ts";
import { endsRun } from "../files/run-edits.ts";

/** The text of a message that a person has written; undefined for every other line. */
export function userTextOf(line: SDKMessage | undefined): string | undefined {
  if (line?.type !== "user" || line.parent_tool_use_id || line.isSynthetic) return undefined;
  const { content } = line.message;
  if (typeof content === "string") return content;
  return content.some((block) => block.type === "tool_result") ? undefined : contentTexts(content).join("");
}

/**
 * True for what stays with the reply before it when the conversation is cut there: the results of its tools, and the
 * end of its run with the files that it has changed.
 */
export function followsReply(line: SDKMessage | undefined): boolean {
  if (line === undefined) return false;
  const isFromCall = "parent_tool_use_id" in line && Boolean(line.parent_tool_use_id);
  return hasToolResult(line) || isFromCall || endsRun(line);
}

/** Something that the model has said, and not the card of a failure. */
export function isReply(line: SDKMessage | undefined): boolean {
  return line?.type === "assistant" && !line.error;
}

/**
 * The card behind a message that the model's provider didn't accept. Telling it again would stop the session once more.
 */
export function isRefusal(line: SDKMessage | undefined): boolean {
  if (line?.type !== "assistant") return false;
  return line._errorCode === "upstream_content_rejected" || line._errorCode === "content_review_required";
}

/** The text of a reply that was stopped or has failed in the middle. Undefined for all other lines. */
export function cutReplyOf(line: SDKMessage): string | undefined {
  if (line.type !== "assistant" || line.error) return undefined;
  const { content, stop_reason } = line.message;
  return stop_reason === "aborted" || stop_reason === "error" ? contentTexts(content).join("") : undefined;
}
