// Reads the lines of a session's transcript. Each line is one message; older sessions also hold lines of a simpler form,
// which are turned into messages here.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { TypedErrorAction } from "@velmora/shared/types/typed-error.ts";

/** A line in the older format. It is still written by imports, and for chats that became sessions. */
export interface LegacyAgentMessage {
  id: string;
  role: "user" | "assistant" | "status" | (string & {});
  content: string;
  /** Epoch milliseconds. */
  createdAt: number;
  /** Only with the role "assistant". */
  model?: string;
  // Only with the role "status"
  errorCode?: string;
  errorTitle?: string;
  errorDetails?: string[];
  errorCanRetry?: boolean;
  errorActions?: TypedErrorAction[];
}

export function splitTranscriptLines(text: string): string[] {
  return text.split("\n").filter((line) => line.trim() !== "");
}

/** Leaves out the lines that can't be parsed. `context` names the reader in the log. */
export function parseJsonlLenient(lines: readonly string[], context: string): unknown[] {
  return lines.flatMap((line, index) => {
    try {
      return [JSON.parse(line) as unknown];
    } catch (error) {
      console.warn(
        `[Agent 会话] ${context} — JSONL 第 ${index + 1} 行解析失败，已跳过:`,
        (error as SyntaxError).message,
      );
      return [];
    }
  });
}

/** Fails at the first line that can't be parsed. */
export function parseJsonlStrict(lines: readonly string[], context: string): unknown[] {
  return lines.map((line, index) => {
    try {
      return JSON.parse(line) as unknown;
    } catch (error) {
      const reason = (error as SyntaxError).message;
      throw new Error(`${context} 失败：JSONL 第 ${index + 1} 行解析失败: ${reason}`, { cause: error });
    }
  });
}

/** A parsed line as a message, whichever form it has. */
export function normalizePersistedSDKMessage(line: unknown): SDKMessage {
  return isLegacyMessage(line) ? convertLegacyMessage(line) : (line as SDKMessage);
}

/** Converts a line of the older format. The message has no `uuid`, so it can't be found by one. */
function convertLegacyMessage(line: LegacyAgentMessage): SDKMessage {
  const text = { type: "text" as const, text: line.content };
  const origin = { _legacy: true, _createdAt: line.createdAt };
  switch (line.role) {
    case "user":
      return { type: "user", message: { content: [text] }, parent_tool_use_id: null, ...origin };
    case "assistant":
      return {
        type: "assistant",
        message: { content: [text], model: line.model },
        parent_tool_use_id: null,
        ...origin,
      };
    case "status":
      return {
        type: "assistant",
        message: { content: [text] },
        parent_tool_use_id: null,
        error: { message: line.content, errorType: line.errorCode as string },
        ...origin,
        _errorCode: line.errorCode,
        _errorTitle: line.errorTitle,
        _errorDetails: line.errorDetails,
        _errorCanRetry: line.errorCanRetry,
        _errorActions: line.errorActions,
      };
    default:
      return { type: "system", subtype: "init", ...origin };
  }
}

function isLegacyMessage(line: unknown): line is LegacyAgentMessage {
  return typeof line === "object" && line !== null && "role" in line && !("type" in line);
}
