// Adds earlier messages to a prompt if the agent loop's memory of the conversation can't be continued, and tells the
// agent where to find other sessions that the person has mentioned. All this is put before the message.

import type { ContentBlock, SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { unwrapBotMessage } from "@velmora/shared/utils/bot-rules.ts";
import { cutText, headOf, tailOf } from "@velmora/shared/utils/cut-text.ts";
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { type TitleOf, tellMentions } from "@velmora/shared/utils/mention-tokens.ts";
import { minuteText } from "@velmora/shared/utils/minute-text.ts";
import { pathEnd } from "@velmora/shared/utils/path-end.ts";
import { hasToolResult } from "@velmora/shared/utils/tool-results.ts";
import { isFromPerson, saidAt, withoutMarks } from "@velmora/shared/utils/user-message.ts";
import { type EarlierWords, writeEarlierWords } from "../adapters/context/earlier-words.ts";
import { countSaid, saidIn } from "../sessions/said-messages.ts";
import { isRefusal, userTextOf } from "../sessions/transcript-lines.ts";
import {
  buildCurrentSessionHistoryInstruction,
  buildReferencedSessionsHistoryInstruction,
  tellHistoryPath,
} from "./session-history.ts";

const MAX_CONTEXT_MESSAGES = 20;
/** How many characters of history the prompt may have for each token of the model's window. */
const HISTORY_SHARE = 0.25;
const MAX_SHARE_OF_ONE_MESSAGE = 0.25;
/** How far back the person's words are looked for, which must not take long. */
const MAX_EARLIER_LINES = 20_000;
const MAX_TOOL_SUMMARY_LENGTH = 200;
const MAX_PARAMETER_LENGTH = 100;

/** The folders in which the run works. */
export interface SessionHint {
  agentCwd: string;
}

export interface SessionReader {
  getAgentSessionMeta(id: string): AgentSessionMeta | undefined;
  latestMessages(id: string): Iterable<SDKMessage>;
}

/** The message, after as many of the session's latest texts as the model has room for. */
export function buildContextPrompt(
  sessions: SessionReader,
  sessionId: string,
  message: string,
  hint?: SessionHint,
  contextWindow = 200_000,
): string {
  const { history, isWhole, earlier } = readHistory(sessions, sessionId, contextWindow);
  if (history.length === 0) return message;
  console.log(`[Agent 编排] buildContextPrompt: 注入 ${history.length} 条历史${hint ? "（含 session 元信息）" : ""}`);
  return [
    "<conversation_history>",
    ...(hint ? [sessionInfo(sessionId, hint, isWhole), ""] : []),
    ...earlier,
    ...history,
    "</conversation_history>",
    "",
    message,
  ].join("\n");
}

interface History {
  /** The latest texts. */
  history: string[];
  isWhole: boolean;
  /** What there was before them: the last summary, and the person's own words. */
  earlier: string[];
}

/**
 * The session's messages, the newest first, without those that the model's provider has refused. The message that is
 * being sent is left out as well: the transcript already contains it, as the person's latest one. It is usually at the
 * end, but if it is sent again, the failed answer may come after it.
 */
function* messagesBefore(latest: Iterable<SDKMessage>): Generator<SDKMessage> {
  let isSentFound = false;
  let next: SDKMessage | undefined;
  for (const message of latest) {
    const isRefused = isRefusal(message) || (isRefusal(next) && userTextOf(message) !== undefined);
    next = message;
    if (!isSentFound && isFromPerson(message)) isSentFound = true;
    else if (!isRefused) yield message;
  }
}

function readHistory(sessions: SessionReader, sessionId: string, contextWindow: number): History {
  const titleOf = (id: string) => sessions.getAgentSessionMeta(id)?.title;
  const room = contextWindow * HISTORY_SHARE;
  const history: string[] = [];
  const words: EarlierWords[] = [];
  let summary: string | undefined;
  let isWhole = true;
  let left = room;
  let leftForWords = contextWindow;
  let lines = 0;
  for (const message of messagesBefore(sessions.latestMessages(sessionId))) {
    if (left >= 0 && history.length < MAX_CONTEXT_MESSAGES) {
      const decision = hasToolResult(message) && tellMentions(saidIn(message), titleOf);
      const [whole] = decision ? [`[user]: ${decision}`] : describeMessage(message, titleOf);
      if (whole === undefined) continue;
      const text = shorten(whole, room * MAX_SHARE_OF_ONE_MESSAGE);
      left -= text.length;
      isWhole &&= text === whole && left >= 0;
      if (left >= 0) {
        history.unshift(text);
        continue;
      }
    }
    isWhole = false;
    if (message.type === "system" && message.subtype === "compact_boundary") summary ??= message.summary;
    const text = tellMentions(saidIn(message), titleOf);
    // A daily task says the same each time.
    if (text && !words.some((word) => word.text === text)) words.push({ at: saidAt(message), text });
    leftForWords -= countSaid(text, contextWindow);
    if (leftForWords < 0 || ++lines > MAX_EARLIER_LINES) break;
  }
  const earlier = [
    summary ? `<earlier_summary>\n${shorten(summary, room)}\n</earlier_summary>` : "",
    writeEarlierWords(words, contextWindow),
  ].filter(Boolean);
  return { history, isWhole, earlier };
}

/** Leaves out the middle of a text that is too long. */
function shorten(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const half = Math.floor(limit / 2);
  return `${headOf(text, half)}\n[……此处省略 ${text.length - 2 * half} 字……]\n${tailOf(text, half)}`;
}

function sessionInfo(sessionId: string, { agentCwd }: SessionHint, isWhole: boolean): string {
  const extent = isWhole
    ? "本块中是此前的全部对话，但没有工具的结果：需要时重新读取文件，或再查一次。工具的调用也只有一部分，要看其余的调用，"
    : `本块中的历史只是最近 ${MAX_CONTEXT_MESSAGES} 条消息的摘要，可能不完整。继续之前，`;
  return [
    "<session_info>",
    `Session ID: ${sessionId}`,
    `Session CWD: ${agentCwd}`,
    ...tellHistoryPath(sessionId),
    `${extent}${buildCurrentSessionHistoryInstruction(sessionId)}`,
    "恢复工作时，先弄清哪些工作已经完成、进行到哪一步，再从中断的地方继续，不要重复已经完成的步骤。",
    "</session_info>",
  ].join("\n");
}

/** The message, after a note on where to find the session's transcript. For sessions that had to be set up again. */
export function buildRecoveryPrompt(
  sessions: Pick<SessionReader, "getAgentSessionMeta">,
  sessionId: string,
  message: string,
  { agentCwd }: SessionHint,
): string {
  const title = escapeMarkup(sessions.getAgentSessionMeta(sessionId)?.title ?? sessionId);
  console.log(`[Agent 编排] buildRecoveryPrompt: 注入 session 自引用`);
  return [
    "<session_recovery>",
    "你正在继续一个已有的 Agent 会话，它的运行环境刚刚重新建立（例如切换了模型）。",
    "完整的历史记录见下方的会话信息。请先恢复上下文，再处理用户的最新请求。",
    `<session id="${sessionId}" title="${title}" cwd="${agentCwd}">`,
    ...tellHistoryPath(sessionId),
    "</session>",
    buildCurrentSessionHistoryInstruction(sessionId),
    "</session_recovery>",
    "",
    message,
  ].join("\n");
}

/** Empty if no other session is mentioned. */
export function buildReferencedSessionsPrompt(
  sessions: Pick<SessionReader, "getAgentSessionMeta">,
  currentSessionId: string,
  mentionedSessionIds: readonly string[] = [],
): string {
  const ids = [...new Set(mentionedSessionIds)].filter((id) => id && id !== currentSessionId);
  const entries = ids
    .map((id) => sessions.getAgentSessionMeta(id))
    .filter(Boolean)
    .map((session) => describeSession(session!));
  const gone = ids.length - entries.length;
  if (ids.length === 0) return "";
  return [
    "<referenced_sessions>",
    ...(entries.length > 0
      ? [`用户在消息中明确引用了以下 Agent 会话。${buildReferencedSessionsHistoryInstruction()}`, entries.join("\n\n")]
      : []),
    ...(gone > 0 ? [`用户引用的工作中有 ${gone} 项已被删除，无法读取。请告诉用户，不要猜测其中的内容。`] : []),
    "</referenced_sessions>",
  ].join("\n");
}

function describeSession({ id, title, updatedAt }: AgentSessionMeta): string {
  return [
    `<session id="${id}" title="${escapeMarkup(title)}" updatedAt="${minuteText(updatedAt)}">`,
    `CLI target: ${id}`,
    ...tellHistoryPath(id),
    "</session>",
  ].join("\n");
}

/** Leaves out messages without text, even if they have called tools. */
function describeMessage(message: SDKMessage, titleOf: TitleOf): string[] {
  if (message.type !== "user" && message.type !== "assistant") return [];
  const { content } = message.message;
  if (!Array.isArray(content)) return [];
  const said = content.flatMap((block) => (block.type === "text" && block.text ? [block.text] : [])).join("\n");
  const text = message.type === "user" ? withoutMarks(unwrapBotMessage(said)) : said;
  if (!text) return [];
  const tools = message.type === "assistant" ? summarizeTools(content) : "";
  return [`[${message.type}]: ${tellMentions(text, titleOf)}${tools && `\n  工具活动: ${tools}`}`];
}

function summarizeTools(content: readonly ContentBlock[]): string {
  const summary = content
    .flatMap((block) => (block.type === "tool_use" && block.name ? [describeCall(block.name, block.input)] : []))
    .join(" ");
  return cutText(summary, MAX_TOOL_SUMMARY_LENGTH, "...");
}

function describeCall(name: string, input: Record<string, unknown> = {}): string {
  const parameter = input.file_path ?? input.command ?? input.path ?? input.query;
  if (!parameter) return `[tool: ${name}]`;
  const isPath = parameter === input.file_path || parameter === input.path;
  const text = isPath ? pathEnd(String(parameter), MAX_PARAMETER_LENGTH) : String(parameter);
  return `[tool: ${name}: ${headOf(text, MAX_PARAMETER_LENGTH)}]`;
}
