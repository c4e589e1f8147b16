// What a stored user message consists of: the text, the files that were attached, and what was quoted.
import { unwrapBotMessage } from "@velmora/shared/utils/bot-rules.ts";
import { type AttachedFile, listAttachedFiles } from "../../../rules/message-parts.ts";
import { extractQuotedBlocks, type QuotedBlockChip } from "../../../rules/selection-quotes.ts";

export interface UserMessageParts {
  files: AttachedFile[];
  quotes: QuotedBlockChip[];
  text: string;
}

const MEDIA_BLOCK = /\n?<media_references>[\s\S]*?<\/media_references>\n*/g;
const FILES_BLOCK = /<attached_files>([\s\S]*?)<\/attached_files>/;

export function parseUserMessageText(message: string): UserMessageParts {
  const { quotes, text } = extractQuotedBlocks(unwrapBotMessage(message).replace(MEDIA_BLOCK, ""));
  const files = listAttachedFiles(FILES_BLOCK.exec(text)?.[1] ?? "");
  return { files, quotes, text: text.replace(FILES_BLOCK, "").trim() };
}
