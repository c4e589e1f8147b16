// The transcript of a session: a file with one message per line. New lines are added at the end. To change earlier
// lines, which is rare, the file is written again under another name and then renamed.
import { randomUUID } from "node:crypto";
import {
  closeSync,
  constants,
  copyFileSync,
  createReadStream,
  existsSync,
  fstatSync,
  openSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { normalizePersistedSDKMessage, parseJsonlLenient, splitTranscriptLines } from "@velmora/session-core/read.ts";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { getAgentSessionMessagesPath } from "../storage/config-paths.ts";
import { isFolderName, requireFolderName } from "../storage/folder-name.ts";
import { renameWithRetry } from "../storage/fs-retry.ts";
import { withPauses } from "../storage/with-pauses.ts";
import type { SessionIndex, SessionTranscripts } from "./session-store.ts";
import { serializeSDKMessageForStorage } from "./storage-line.ts";
import { fileHolds, linesFromEnd, searchFile } from "./transcript-end.ts";

const LINE_FEED = 0x0a;

export type RecordUsage = (type: string, data: unknown, sessionId: string) => void;

export function createSessionTranscripts(
  index: Pick<SessionIndex, "getAgentSessionMeta" | "isAgentSessionDeleting" | "updateAgentSessionMeta">,
  recordUsage: RecordUsage,
): SessionTranscripts {
  const accepts = (id: string) => !index.isAgentSessionDeleting(id) && index.getAgentSessionMeta(id) !== undefined;

  return {
    appendSDKMessages(id, messages) {
      if (messages.length === 0 || !accepts(id)) return;
      try {
        appendLines(
          transcriptPath(id),
          messages.map((message) => serializeSDKMessageForStorage(message)),
        );
      } catch (error) {
        console.error(`[Agent 会话] 追加 SDKMessage 失败 (${id}):`, error);
        throw new Error("追加 SDKMessage 失败", { cause: error });
      }
      for (const message of messages) recordUsage("message.saved", message, id);
    },

    insertSDKMessagesBefore(id, userMessageUuid, messages) {
      if (messages.length === 0 || !accepts(id)) return;
      const path = transcriptPath(id);
      const added = messages.map((message) => serializeSDKMessageForStorage(message));
      const isInserted = replaceMessage(path, userMessageUuid, isUserMessage, (line) => [...added, line]);
      if (!isInserted) appendLines(path, added);
      for (const message of messages) recordUsage("message.saved", message, id);
    },

    appendAgentMessage(id, message) {
      if (!accepts(id)) return;
      try {
        appendLines(transcriptPath(id), [JSON.stringify(message)]);
        index.updateAgentSessionMeta(id, {});
      } catch (error) {
        console.error(`[Agent 会话] 追加消息失败 (${id}):`, error);
        throw new Error("追加 Agent 消息失败", { cause: error });
      }
    },

    getAgentSessionSDKMessages(id) {
      const path = isFolderName(id) ? transcriptPath(id) : undefined;
      if (!path || !existsSync(path)) return [];
      try {
        const lines = splitTranscriptLines(readFileSync(path, "utf8"));
        return parseJsonlLenient(lines, `读取 SDKMessage (${id})`)
          .filter((line) => typeof line === "object" && line !== null)
          .map(normalizePersistedSDKMessage);
      } catch (error) {
        console.error(`[Agent 会话] 读取 SDKMessage 失败 (${id}):`, error);
        return [];
      }
    },

    latestMessages,

    async *readMessages(id, sinceUuid) {
      const path = isFolderName(id) ? transcriptPath(id) : undefined;
      if (!path || !existsSync(path)) return;
      const start = sinceUuid ? await findStart(path, sinceUuid) : 0;
      for await (const line of readTranscriptLines(path, { start })) {
        const message = parseLine(line);
        if (message) yield message;
      }
    },

    messagesSince(id, uuid) {
      const since: SDKMessage[] = [];
      for (const message of latestMessages(id)) {
        since.push(message);
        if (uuid && message.uuid === uuid) break;
      }
      return since.reverse();
    },

    hasUserMessage,

    async searchUserMessage(id, uuid) {
      const path = transcriptPath(id);
      return existsSync(path) && (await searchFile(path, JSON.stringify(uuid))) && hasUserMessage(id, uuid);
    },

    removeSDKMessageByUuid(id, uuid) {
      const path = transcriptPath(id);
      if (!existsSync(path)) throw new Error("QUEUED_MESSAGE_ROLLBACK_SOURCE_MISSING");
      if (!replaceMessage(path, uuid, () => true)) throw new Error("QUEUED_MESSAGE_ROLLBACK_UUID_MISSING");
    },

    truncateSDKMessages(id, upToUuidInclusive) {
      const path = transcriptPath(id);
      if (!existsSync(path)) throw new Error(`[Agent 会话] 截断失败: 会话消息文件不存在, sessionId=${id}`);
      const lines = readTranscript(path);
      const position = lines.findIndex(({ message }) => message?.uuid === upToUuidInclusive);
      if (position < 0) {
        throw new Error(`[Agent 会话] 截断失败: 未找到 uuid=${upToUuidInclusive}, sessionId=${id}`);
      }
      const kept = lines.slice(0, position + 1);
      writeTranscript(path, kept);
      console.log(`[Agent 会话] 消息已截断: sessionId=${id}, 保留 ${kept.length}/${lines.length} 条`);
      return messagesOf(kept);
    },

    removeSDKErrorMessage(id, errorUuid) {
      const path = transcriptPath(id);
      const isError = (message: SDKMessage) => message.type === "assistant" && message.error !== undefined;
      if (!existsSync(path) || !replaceMessage(path, errorUuid, isError)) return false;
      console.log(`[Agent 会话] 已删除重试前错误: sessionId=${id}, uuid=${errorUuid}`);
      return true;
    },
  };
}

export function transcriptPath(id: string): string {
  return getAgentSessionMessagesPath(requireFolderName(id));
}

/** On a busy machine each piece has to wait, so small ones would take minutes. */
const PIECE_BYTES = 1024 * 1024;

/**
 * Reads a long transcript line by line, up to its present end: lines that are added meanwhile might be incomplete. Only a
 * line feed ends a line here: Node's own reader also splits at Unicode line separators, which copied texts may contain.
 */
export async function* readTranscriptLines(
  path: string,
  { start = 0, maxBytes = Number.POSITIVE_INFINITY } = {},
): AsyncGenerator<string> {
  const size = Math.min(statSync(path).size - start, maxBytes);
  if (size <= 0) return;
  const pieces = createReadStream(path, {
    encoding: "utf8",
    start,
    end: start + size - 1,
    highWaterMark: Math.min(size, PIECE_BYTES),
  });
  let rest = "";
  for await (const piece of pieces) {
    const lines = (piece as string).split("\n");
    lines[0] = rest + lines[0];
    rest = lines.pop()!;
    yield* lines;
  }
  if (rest) yield rest;
}

/** Where the last message with this uuid begins in the file, or else the first message. */
async function findStart(path: string, uuid: string): Promise<number> {
  const id = JSON.stringify(uuid);
  if (!(await searchFile(path, id))) return 0;
  for await (const { text, start } of withPauses(linesFromEnd(path))) {
    if (text.includes(id) && parseLine(text)?.uuid === uuid) return start;
  }
  return 0;
}

/** After a crash, the last line may be incomplete. New lines must not be joined to it. */
export function appendLines(path: string, lines: readonly string[]): void {
  const file = openSync(path, "a+");
  try {
    const { size } = fstatSync(file);
    const last = Buffer.alloc(1);
    if (size > 0) readSync(file, last, 0, 1, size - 1);
    const isCutOff = size > 0 && last[0] !== LINE_FEED;
    writeFileSync(file, (isCutOff ? "\n" : "") + joinLines(lines));
  } finally {
    closeSync(file);
  }
}

/**
 * A line of the transcript. If it can't be read, which may happen after a crash, it has no message, but it stays in the
 * file.
 */
interface TranscriptLine {
  text: string;
  message?: SDKMessage;
}

function readTranscript(path: string): TranscriptLine[] {
  return splitTranscriptLines(readFileSync(path, "utf8")).map((text) => ({ text, message: parseLine(text) }));
}

function messagesOf(lines: readonly TranscriptLine[]): SDKMessage[] {
  return lines.flatMap(({ message }) => message ?? []);
}

function writeTranscript(path: string, lines: readonly TranscriptLine[]): void {
  writeLines(
    path,
    lines.map(({ text }) => text),
  );
}

export function writeLines(path: string, lines: readonly string[]): void {
  writeBeside(path, (temporary) => writeFileSync(temporary, joinLines(lines)));
}

const joinLines = (lines: readonly string[]) => lines.map((line) => `${line}\n`).join("");

function writeBeside(path: string, write: (temporary: string) => void): void {
  const temporary = `${path}.${process.pid}.${randomUUID()}.tmp`;
  try {
    write(temporary);
    renameWithRetry(temporary, path);
  } finally {
    rmSync(temporary, { force: true });
  }
}

function hasUserMessage(id: string, uuid: string): boolean {
  const path = transcriptPath(id);
  if (!existsSync(path) || !fileHolds(path, JSON.stringify(uuid))) return false;
  for (const message of latestMessages(id)) if (message.uuid === uuid && isUserMessage(message)) return true;
  return false;
}

function* latestMessages(id: string): Generator<SDKMessage> {
  const path = isFolderName(id) ? transcriptPath(id) : undefined;
  if (!path || !existsSync(path)) return;
  for (const { text } of linesFromEnd(path)) {
    const message = parseLine(text);
    if (message) yield message;
  }
}

/**
 * Replaces the last message with this uuid for which `isWanted` is true, or removes it. Returns false if there is none.
 */
function replaceMessage(
  path: string,
  uuid: string,
  isWanted: (message: SDKMessage) => boolean,
  replace: (line: string) => string[] = () => [],
): boolean {
  const id = JSON.stringify(uuid);
  if (!existsSync(path) || !fileHolds(path, id)) return false;
  const later: string[] = [];
  for (const { text, start } of linesFromEnd(path)) {
    const message = text.includes(id) ? parseLine(text) : undefined;
    if (message?.uuid === uuid && isWanted(message)) {
      writeEnd(path, start, [...replace(text), ...later.reverse()]);
      return true;
    }
    later.push(text);
  }
  return false;
}

/** Cuts the file after `start` bytes and adds these lines. */
function writeEnd(path: string, start: number, lines: readonly string[]): void {
  writeBeside(path, (temporary) => {
    // The system copies a long file much faster than it could be read and written here.
    copyFileSync(path, temporary, constants.COPYFILE_FICLONE);
    truncateSync(temporary, start);
    writeFileSync(temporary, joinLines(lines), { flag: "a" });
  });
}

export function parseLine(line: string): SDKMessage | undefined {
  try {
    const parsed: unknown = JSON.parse(line);
    return typeof parsed === "object" && parsed !== null ? normalizePersistedSDKMessage(parsed) : undefined;
  } catch {
    return undefined;
  }
}

const isUserMessage = ({ type }: SDKMessage) => type === "user";
