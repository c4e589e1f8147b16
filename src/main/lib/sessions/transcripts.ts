// The transcript of a session: one file, one message a line. Lines are added at its end; the few changes of earlier lines
// write the whole file anew beside the old one and rename it into place.
import { randomUUID } from "node:crypto";
import {
  closeSync,
  createReadStream,
  existsSync,
  fstatSync,
  openSync,
  readFileSync,
  readSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { normalizePersistedSDKMessage, parseJsonlLenient, splitTranscriptLines } from "@velmora/session-core/read.ts";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { getAgentSessionMessagesPath } from "../storage/config-paths.ts";
import { isFolderName, requireFolderName } from "../storage/folder-name.ts";
import { renameWithRetry } from "../storage/fs-retry.ts";
import type { SessionIndex, SessionTranscripts } from "./session-store.ts";
import { serializeSDKMessageForStorage } from "./storage-line.ts";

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
      const lines = existsSync(path) ? splitTranscriptLines(readFileSync(path, "utf8")) : [];
      const position = lines.findLastIndex((line) => isUserMessage(line, userMessageUuid));
      const added = messages.map((message) => serializeSDKMessageForStorage(message));
      writeLines(path, lines.toSpliced(position < 0 ? lines.length : position, 0, ...added));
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

    hasUserMessage(id, uuid) {
      const path = transcriptPath(id);
      if (!existsSync(path)) return false;
      return linesWith(readFileSync(path), JSON.stringify(uuid)).some((line) => isUserMessage(line, uuid));
    },

    removeSDKMessageByUuid(id, uuid) {
      const path = transcriptPath(id);
      if (!existsSync(path)) throw new Error("QUEUED_MESSAGE_ROLLBACK_SOURCE_MISSING");
      const lines = readTranscript(path);
      const position = lines.findLastIndex(({ message }) => message?.uuid === uuid);
      if (position < 0) throw new Error("QUEUED_MESSAGE_ROLLBACK_UUID_MISSING");
      writeTranscript(path, lines.toSpliced(position, 1));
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
      if (!existsSync(path)) return false;
      const lines = readTranscript(path);
      const position = lines.findIndex(
        ({ message }) => message?.type === "assistant" && message.uuid === errorUuid && message.error,
      );
      if (position < 0) return false;
      writeTranscript(path, lines.toSpliced(position, 1));
      console.log(`[Agent 会话] 已删除重试前错误: sessionId=${id}, uuid=${errorUuid}`);
      return true;
    },
  };
}

export function transcriptPath(id: string): string {
  return getAgentSessionMessagesPath(requireFolderName(id));
}

/**
 * One line after the other, for long transcripts. Only a line feed ends a line: Node's own reader also stops at the line
 * separators that copied texts hold.
 */
export async function* readTranscriptLines(path: string, maxBytes?: number): AsyncGenerator<string> {
  let rest = "";
  for await (const piece of createReadStream(path, { encoding: "utf8", end: maxBytes && maxBytes - 1 })) {
    const lines = (piece as string).split("\n");
    lines[0] = rest + lines[0];
    rest = lines.pop()!;
    yield* lines;
  }
  if (rest) yield rest;
}

/** A crash may have cut off the last line; the next one must not continue it. */
export function appendLines(path: string, lines: readonly string[]): void {
  const file = openSync(path, "a+");
  try {
    const { size } = fstatSync(file);
    const last = Buffer.alloc(1);
    if (size > 0) readSync(file, last, 0, 1, size - 1);
    const isCutOff = size > 0 && last[0] !== LINE_FEED;
    writeFileSync(file, `${isCutOff ? "\n" : ""}${lines.map((line) => `${line}\n`).join("")}`);
  } finally {
    closeSync(file);
  }
}

/** A line that can't be read, as a crash may leave one, has no message. It keeps its place when the file is written anew. */
export interface TranscriptLine {
  text: string;
  message?: SDKMessage;
}

export function readTranscript(path: string): TranscriptLine[] {
  return splitTranscriptLines(readFileSync(path, "utf8")).map((text) => {
    try {
      return { text, message: normalizePersistedSDKMessage(JSON.parse(text)) };
    } catch {
      return { text };
    }
  });
}

export function messagesOf(lines: readonly TranscriptLine[]): SDKMessage[] {
  return lines.flatMap(({ message }) => message ?? []);
}

export function writeTranscript(path: string, lines: readonly TranscriptLine[]): void {
  writeLines(
    path,
    lines.map(({ text }) => text),
  );
}

export function writeLines(path: string, lines: readonly string[]): void {
  const temporary = `${path}.${process.pid}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, lines.map((line) => `${line}\n`).join(""));
    renameWithRetry(temporary, path);
  } finally {
    rmSync(temporary, { force: true });
  }
}

/** The lines that hold `text`, without parsing the others: a transcript may be long. */
function linesWith(file: Buffer, text: string): string[] {
  const found: string[] = [];
  for (let at = file.indexOf(text); at >= 0; ) {
    const end = file.indexOf(LINE_FEED, at);
    const stop = end < 0 ? file.length : end;
    found.push(file.toString("utf8", file.lastIndexOf(LINE_FEED, at) + 1, stop));
    at = file.indexOf(text, stop);
  }
  return found;
}

function isUserMessage(line: string, uuid: string): boolean {
  try {
    const message: SDKMessage | null = JSON.parse(line);
    return message?.type === "user" && message.uuid === uuid;
  } catch {
    return false;
  }
}
