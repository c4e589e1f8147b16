// Splits a stored user message into the text, the attached files and the quotes.

import { unwrapBotMessage } from "@velmora/shared/utils/bot-rules.ts";
import { trimMessage } from "@velmora/shared/utils/user-message.ts";
import { type AttachedFile, listAttachedFiles } from "../../rules/message-parts.ts";
import { extractQuotedBlocks, type QuotedBlockChip } from "../../rules/selection-quotes.ts";

export interface UserMessageParts {
  files: AttachedFile[];
  quotes: QuotedBlockChip[];
  text: string;
  /** Whether another agent has delegated the task. */
  isFromAgent: boolean;
}

/** The beginning of the first message to a delegated agent, which the program writes around its task. */
const HANDOVER = /^你是[^\n]*你由父 Agent 会话 \S+ 委派创建/;
const MEDIA_BLOCK = /\n?<media_references>[\s\S]*?<\/media_references>\n*/g;
const FILES_BLOCK = /<attached_files>([\s\S]*?)<\/attached_files>/;

export function parseUserMessageText(message: string): UserMessageParts {
  const task = HANDOVER.test(message) ? findHandedTask(message) : undefined;
  const said = task || unwrapBotMessage(message);
  const { quotes, text } = extractQuotedBlocks(said.replace(MEDIA_BLOCK, ""));
  const files = listAttachedFiles(FILES_BLOCK.exec(text)?.[1] ?? "");
  return { files, quotes, text: trimMessage(text.replace(FILES_BLOCK, "")), isFromAgent: Boolean(task) };
}

/** Returns the task from the first message to a delegated agent. The task itself may contain headings. */
export function findHandedTask(message: string): string | undefined {
  const task = /## 子任务\n\n([\s\S]*)/.exec(message)?.[1];
  const end = task?.lastIndexOf("\n\n## 输出要求") ?? -1;
  return task?.slice(0, end < 0 ? undefined : end).trim();
}
