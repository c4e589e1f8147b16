// Rewords a raw error text for the user. The result doesn't contain the raw text: callers keep that for the details.
import { hasOnOneLine } from "./error-patterns.ts";
import { stripProviderMeta } from "./provider-errors.ts";
import { CHOOSE_MODEL_HINT } from "./typed-errors.ts";

const MAX_ERROR_MESSAGE_LENGTH = 5000;

const FRIENDLY_ERROR_MESSAGES: { matches(text: string): boolean; message: string }[] = [
  {
    matches: (text) => /api key|unauthorized|authentication/i.test(text) || hasOnOneLine(text, "invalid", "key"),
    message: CHOOSE_MODEL_HINT,
  },
  { matches: (text) => /validation|schema/i.test(text), message: "API 请求格式校验失败，请重试，或新建一项工作" },
  { matches: (text) => text === "database is locked", message: "这项工作的记录正被另一个程序占用，请稍后再试一次" },
];

export function friendlyErrorMessage(rawText: string): string {
  const text = stripProviderMeta(rawText);
  const beginning = text.slice(0, MAX_ERROR_MESSAGE_LENGTH);
  const friendly = FRIENDLY_ERROR_MESSAGES.find((candidate) => candidate.matches(beginning));
  if (friendly) return friendly.message;
  if (text.length <= MAX_ERROR_MESSAGE_LENGTH) return text;
  return `${beginning}\n\n[错误详情过长 (${Math.round(text.length / 1024)}KB)，已截断]`;
}
