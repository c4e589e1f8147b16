// What a stored user message consists of: the text, the files that were attached, and what was quoted.
import { unwrapBotMessage } from "@velmora/shared/utils/bot-rules.ts";
import { extractQuotedBlocks, type QuotedBlockChip } from "../../../rules/selection-quotes.ts";

export interface AttachedFile {
  filename: string;
  path: string;
}

export interface UserMessageParts {
  files: AttachedFile[];
  quotes: QuotedBlockChip[];
  text: string;
}

const MEDIA_BLOCK = /\n?<media_references>[\s\S]*?<\/media_references>\n*/g;
const FILES_BLOCK = /<attached_files>([\s\S]*?)<\/attached_files>/;
const ANY_BLOCK = /<(attached_files|media_references|quoted_file|quoted_context)\b[\s\S]*?<\/\1>/g;
const FILE_LINE = /^-\s+(.*?):\s+(.+)$/;

export function parseUserMessageText(message: string): UserMessageParts {
  const { quotes, text } = extractQuotedBlocks(unwrapBotMessage(message).replace(MEDIA_BLOCK, ""));
  const files = (FILES_BLOCK.exec(text)?.[1] ?? "").split("\n").flatMap((line) => {
    const [, filename, path] = FILE_LINE.exec(line.trim()) ?? [];
    return filename && path ? [{ filename: filename.trim(), path: path.trim() }] : [];
  });
  return { files, quotes, text: text.replace(FILES_BLOCK, "").trim() };
}

/** Changes what the person wrote, and leaves everything around it as it is. */
export function spliceEditedText(message: string, oldText: string, newText: string): string {
  const start = oldText ? message.lastIndexOf(oldText) : -1;
  if (start >= 0) return message.slice(0, start) + newText.trim() + message.slice(start + oldText.length);
  // A quote stood in the middle of the text. The new text has no such place, so the blocks go in front of it.
  const blocks = message.match(ANY_BLOCK);
  if (!oldText || !blocks) throw new Error("无法保留原消息附件与引用，已取消编辑");
  return [...blocks, newText.trim()].join("\n\n");
}
