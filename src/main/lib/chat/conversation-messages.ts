// The messages of a chat conversation: a file with one message per line. A line that can't be read doesn't affect the
// others, and is never overwritten.
import { existsSync, readFileSync, rmSync, statSync, truncateSync } from "node:fs";
import { splitTranscriptLines } from "@velmora/session-core/read.ts";
import type {
  ConversationMessage,
  ConversationSearchHit,
  RecentConversationMessages,
} from "@velmora/shared/types/chat.ts";
import { deleteAttachment, deleteConversationAttachments } from "../files/attachments.ts";
import { findSnippet } from "../sessions/transcript-search.ts";
import { appendLines, readTranscriptLines, writeLines } from "../sessions/transcripts.ts";
import { getConversationMessagesPath } from "../storage/config-paths.ts";
import { isFolderName, requireFolderName } from "../storage/folder-name.ts";
import { readConversations, removeConversationMeta, touchConversation } from "./conversation-index.ts";

const LINE_FEED = 0x0a;
const OPENING_BRACE = 0x7b;
const MIN_QUERY_LENGTH = 2;
const MAX_HITS = 30;

const messagesPath = (id: string) => getConversationMessagesPath(requireFolderName(id));

export function getConversationMessages(id: string): ConversationMessage[] {
  try {
    return readLines(id).flatMap((line) => parseMessage(line) ?? []);
  } catch (error) {
    console.error(`[对话管理] 读取消息失败 (${id}):`, error);
    return [];
  }
}

/** Reads only the last messages, and counts the others. */
export function getRecentMessages(id: string, limit: number): RecentConversationMessages {
  try {
    const file = readBytes(id);
    const lines = findLines(file);
    const total = lines.length;
    const messages: ConversationMessage[] = [];
    while (messages.length < limit && lines.length > 0) {
      const message = parseMessage(file.toString("utf8", ...lines.pop()!));
      if (message) messages.push(message);
    }
    return { messages: messages.reverse(), total, hasMore: lines.length > 0 };
  } catch (error) {
    console.error(`[对话管理] 读取最近消息失败 (${id}):`, error);
    return { messages: [], total: 0, hasMore: false };
  }
}

export function appendMessage(id: string, message: ConversationMessage): void {
  const path = messagesPath(id);
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  try {
    appendLines(path, [JSON.stringify(message)]);
    touchConversation(id);
  } catch (error) {
    console.error(`[对话管理] 追加消息失败 (${id}):`, error);
    takeBackAppend(path, size);
    throw new Error("追加消息失败", { cause: error });
  }
}

/** Removes a half-written line after a failure: it would make every later rewrite fail. */
function takeBackAppend(path: string, size: number): void {
  try {
    truncateSync(path, size);
  } catch {
    // Readers skip what is left, and the next message begins a new line.
  }
}

export function saveConversationMessages(id: string, messages: readonly ConversationMessage[]): void {
  const path = messagesPath(id);
  try {
    if (!readLines(id).every(parseMessage)) throw new Error("消息文件中有无法读取的行");
    const lines = messages.map((message) => JSON.stringify(message));
    writeLines(path, lines);
  } catch (error) {
    console.error(`[对话管理] 保存消息失败 (${id}):`, error);
    throw new Error("保存消息失败", { cause: error });
  }
}

/** Returns the remaining messages. */
export function deleteMessage(conversationId: string, messageId: string): ConversationMessage[] {
  const messages = getConversationMessages(conversationId);
  const removed = messages.find(({ id }) => id === messageId);
  if (!removed) {
    console.warn(`[对话管理] 消息不存在: ${messageId}`);
    return messages;
  }
  const kept = messages.filter((message) => message !== removed);
  rewrite(conversationId, kept, [removed]);
  console.log(`[对话管理] 已删除消息: ${messageId} (对话 ${conversationId})`);
  return kept;
}

/** Removes a message and all after it. Returns the messages before it. */
export function truncateMessagesFrom(
  conversationId: string,
  messageId: string,
  preserveFirstMessageAttachments = false,
): ConversationMessage[] {
  const messages = getConversationMessages(conversationId);
  const position = messages.findIndex(({ id }) => id === messageId);
  if (position < 0) {
    console.warn(`[对话管理] 截断起点消息不存在: ${messageId}`);
    return messages;
  }
  const kept = messages.slice(0, position);
  rewrite(conversationId, kept, messages.slice(preserveFirstMessageAttachments ? position + 1 : position));
  console.log(`[对话管理] 已从消息截断: ${messageId} (对话 ${conversationId})`);
  return kept;
}

/**
 * Stores a person's message and returns the ones before it. The message `replaceFromMessageId` and all after it are
 * replaced in the same write, so that after a crash the file has either the old messages or the new one.
 */
export function storeUserMessage(
  conversationId: string,
  message: ConversationMessage,
  replaceFromMessageId?: string,
): ConversationMessage[] {
  const messages = getConversationMessages(conversationId);
  const position = messages.findIndex(({ id }) => id === replaceFromMessageId);
  if (position < 0) {
    appendMessage(conversationId, message);
    return messages;
  }
  const kept = messages.slice(0, position);
  rewrite(conversationId, [...kept, message], messages.slice(position));
  try {
    touchConversation(conversationId, ({ contextDividers }) => ({ contextDividers: among(kept, contextDividers) }));
  } catch (error) {
    // Only logged: the message is stored, and a divider whose message is gone has no effect.
    console.warn(`[对话管理] 更新分隔线失败 (${conversationId}):`, error);
  }
  return kept;
}

/** Leaves out dividers whose messages no longer exist. */
export function among(messages: readonly ConversationMessage[], dividers: string[] | undefined): string[] | undefined {
  return dividers?.filter((divider) => messages.some(({ id }) => id === divider));
}

/** Deletes the files of removed messages, unless another message uses them too. */
function rewrite(id: string, messages: ConversationMessage[], removed: ConversationMessage[]): void {
  saveConversationMessages(id, messages);
  const filesOf = (list: ConversationMessage[]) =>
    new Set(list.flatMap(({ attachments = [] }) => attachments.map(({ localPath }) => localPath)));
  const named = filesOf(messages);
  for (const localPath of filesOf(removed)) if (!named.has(localPath)) deleteAttachment(localPath);
}

export function deleteConversation(id: string): void {
  const path = messagesPath(id);
  if (!removeConversationMeta(id)) {
    console.warn(`[对话管理] 对话不存在，跳过删除: ${id}`);
    return;
  }
  try {
    rmSync(path, { force: true });
  } catch (error) {
    console.warn(`[对话管理] 删除消息文件失败 (${id}):`, error);
  }
  console.log(`[对话管理] 已删除对话: ${id}`);
  deleteConversationAttachments(id);
}

/** Returns the first match of each conversation. */
export async function searchConversationMessages(query: string): Promise<ConversationSearchHit[]> {
  const hits: ConversationSearchHit[] = [];
  if (!query || query.length < MIN_QUERY_LENGTH) return hits;
  for (const { id, title, archived } of readConversations()) {
    if (hits.length >= MAX_HITS) break;
    const match = await findFirstMatch(id, query.toLowerCase());
    if (match)
      hits.push({ conversationId: id, conversationTitle: title, ...match, matchLength: query.length, archived });
  }
  return hits;
}

async function findFirstMatch(id: string, query: string) {
  if (!isFolderName(id) || !existsSync(messagesPath(id))) return undefined;
  try {
    for await (const line of readTranscriptLines(messagesPath(id))) {
      const message = parseMessage(line);
      const found = message && findSnippet(message.content, query);
      if (found) return { messageId: message.id, role: message.role, ...found };
    }
  } catch (error) {
    console.warn(`[对话管理] 搜索对话失败 (${id}):`, error);
  }
  return undefined;
}

function readBytes(id: string): Buffer {
  const path = messagesPath(id);
  return existsSync(path) ? readFileSync(path) : Buffer.alloc(0);
}

const readLines = (id: string) => splitTranscriptLines(readBytes(id).toString("utf8"));

/** The positions of all lines that aren't blank. */
function findLines(file: Buffer): [start: number, end: number][] {
  const lines: [number, number][] = [];
  for (let start = 0; start < file.length; ) {
    const feed = file.indexOf(LINE_FEED, start);
    const end = feed < 0 ? file.length : feed;
    if (file[start] === OPENING_BRACE || file.toString("utf8", start, end).trim()) lines.push([start, end]);
    start = end + 1;
  }
  return lines;
}

function parseMessage(line: string): ConversationMessage | undefined {
  try {
    const message: ConversationMessage | null = JSON.parse(line);
    return typeof message?.id === "string" && typeof message.content === "string" ? message : undefined;
  } catch {
    return undefined;
  }
}
