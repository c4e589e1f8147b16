// The rules of automatic titles: which message can name a session, and what remains of a model's answer.

import { unescape as unescapeText } from "node:querystring";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { unwrapBotMessage } from "@velmora/shared/utils/bot-rules.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";

/** In UTF-16 code units. */
const MAX_TITLE_LENGTH = 20;
const MAX_TRIVIAL_LENGTH = 24;

export const TITLE_PROMPT = `根据用户的第一条消息，生成一个简短的对话标题（10字以内）。
只输出标题，不要输出任何其他内容，也不要使用标点符号或引号。
如果消息过短或没有明确主题，直接使用原始消息作为标题。

用户消息：`;

const TRIVIAL_WORDS =
  /^(?:hi+|hello|hey|你好|您好|嗨|哈喽|在吗|在不在|继续|jixu|okay|ok|test|测试|好的|好|嗯|哦|啊|呀|吗|呢|啦|continue)+$/i;

/** Tokens that consist of an id and have got no name before, which would mean nothing in a title. */
const ID_CHIP = /&(?:agent|session|todo|calendar_event):\S+\s*/g;

/** Removes attached files, and reduces chips to their names and quotes to their text. */
export function stripAttachedFiles(message: string): string {
  return unwrapBotMessage(message)
    .replace(/<attached_files>[\s\S]*?<\/attached_files>\n*/g, "")
    .replace(/<\/?quoted_(?:file|context)\b[^>]*>\n*/g, "")
    .replace(ID_CHIP, "")
    .replace(/(?:\/skill|#mcp):(\S+)/g, (_token, name) => unescapeText(name))
    .replace(/@file:([^\s\p{Script=Han}，。！？；：、]+)/gu, (_token, path) => nameOfFileChip(path))
    .trim();
}

/** Whether the message is only a greeting or the like, and says nothing about the work. */
export function isTrivialTitleMessage(message: string): boolean {
  const words = stripAttachedFiles(message).replace(/[\s\p{P}\p{S}]/gu, "");
  return words === "" || (words.length <= MAX_TRIVIAL_LENGTH && TRIVIAL_WORDS.test(words));
}

/** The signs of Markdown in front of a line. "2026年", "2026. 3. 9", "3.5折", "1.txt" and "*.xlsx" begin with none. */
const LINE_MARKS = /^(?:(?:>|[#*-]+(?=\s|$)|\d{1,3}[.)](?![\da-z]))\s*)+/;
/** Bold text. "2**10" and "src/**\/*.ts" contain none. */
const BOLD = /(?<!\w)\*\*(?!\s)([^*]+)(?<!\s)\*\*(?!\w)/g;

/** Makes a title from the message itself. */
export function createFallbackTitle(message: string): string | null {
  const text = stripAttachedFiles(message);
  const title = (firstFilledLine(text) ?? text).replace(LINE_MARKS, "").replace(BOLD, "$1").replace(/\s+/g, " ").trim();
  return cutTitle(title);
}

/** The file's name in a chip, which contains the encoded path. */
function nameOfFileChip(path: string): string {
  return unescapeText(path).split(/[/\\]/).at(-1)!;
}

/** As it stands in the transcript. */
export function firstSubstantiveUserMessage(messages: readonly SDKMessage[]): string | undefined {
  return messages
    .filter((message) => message.type === "user")
    .map(({ message }) => contentTexts(message.content).join(""))
    .find((text) => !isTrivialTitleMessage(text));
}

const REASONING_OPENERS =
  /^(?:I['’]m|I am|I need|I should|I will|I['’]ll|Let me|Let['’]s|The user|User (?:is|wants|says|asks)|Okay|Hmm|Thinking|Initial (?:analysis|assessment|hypothesis|request)|The request|The task)\b|^First,/i;

/** Null when the model gave no title. */
export function sanitizeGeneratedTitle(answer: unknown): string | null {
  const text = extractTitleText(answer);
  if (/\[[^\]]*网关提示[^\]]*\]/.test(text)) return null;
  const paragraphs = text
    .split(/\n{3,}/)
    .map((part) => part.trim())
    .filter(Boolean);
  const line = firstFilledLine(paragraphs.length > 1 ? paragraphs.at(-1)! : text) ?? "";
  const title = withoutQuotes(line.replace(/^#+\s+/, "").replace(BOLD, "$1"));
  if (REASONING_OPENERS.test(title)) return null;
  return cutTitle(title);
}

const QUOTES = [/"/g, /'/g, /[“”]/g, /[‘’]/g, /[「」]/g, /[《》]/g];

/** Removes the marks around the whole title, and a single one at an end. Those in "《论语》笔记" belong to it. */
function withoutQuotes(title: string): string {
  let text = title.trim();
  for (let before = ""; before !== text; ) {
    before = text;
    for (const quotes of QUOTES) {
      const [first, second, third] = [...text.matchAll(quotes)].map(({ index }) => index);
      const end = text.length - 1;
      const isAround = first === 0 && second === end && third === undefined;
      const isSingle = (first === 0 || first === end) && second === undefined;
      if (isAround || isSingle) text = text.replace(quotes, "").trim();
    }
  }
  return text;
}

const WORDS = new Intl.Segmenter("zh", { granularity: "word" });
const LETTERS = new Intl.Segmenter("zh");

/** Shortens the title after a word, or within one that is longer than any title. */
function cutTitle(title: string): string | null {
  if (title.length <= MAX_TITLE_LENGTH) return title || null;
  const start = firstSegments(WORDS, title) || firstSegments(LETTERS, title);
  return `${start.replace(/[\s\p{P}]+$/u, "")}…`;
}

/** As many as leave room for the sign behind them. */
function firstSegments(segmenter: Intl.Segmenter, text: string): string {
  let start = "";
  for (const { segment } of segmenter.segment(text)) {
    if (start.length + segment.length >= MAX_TITLE_LENGTH) break;
    start += segment;
  }
  return start;
}

function extractTitleText(answer: unknown): string {
  if (typeof answer === "string") return answer;
  const textOf = (item: unknown) => {
    const { text } = (item ?? {}) as { text?: unknown };
    return typeof text === "string" ? text : "";
  };
  return Array.isArray(answer) ? answer.map(textOf).join("").trim() : textOf(answer);
}

function firstFilledLine(text: string): string | undefined {
  return text
    .split("\n")
    .map((line) => line.trim())
    .find(Boolean);
}
