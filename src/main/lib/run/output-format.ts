// A final answer in a given form: how the model is asked for it, and whether it gave one.
import type { AgentOutputFormat } from "@velmora/shared/types/agent-runtime.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { type OutputValidationFailure, validateSchemaValue } from "./json-schema.ts";

export function appendOutputFormatInstruction(prompt: string, format: AgentOutputFormat | undefined): string {
  if (!format) return prompt;
  const { name, description, schema } = format;
  return [
    prompt,
    "",
    "<output_format>",
    "你必须只输出一个 JSON 值，不要输出 Markdown 代码块、前后解释或额外文本。",
    `该 JSON 必须符合 ${name ? `「${name}」` : "指定 JSON Schema"}：`,
    ...(description ? [`说明：${description}`] : []),
    JSON.stringify(schema, null, 2),
    "</output_format>",
  ].join("\n");
}

/** Checks the last text of the assistant. Empty when it satisfies the schema. */
export function validateFinalOutput(
  messages: readonly unknown[],
  { schema }: AgentOutputFormat,
): OutputValidationFailure[] {
  const answer = findLastAnswer(messages);
  if (answer === undefined) return [{ path: "$", message: "未找到可校验的最终文本输出" }];
  const parsed = parseAnswer(answer);
  return "error" in parsed ? [{ path: "$", message: parsed.error }] : validateSchemaValue(parsed.value, schema, "$");
}

/** Skips messages that only call tools. */
function findLastAnswer(messages: readonly unknown[]): string | undefined {
  for (const message of messages.toReversed()) {
    if (!isRecord(message) || message.role !== "assistant" || !Array.isArray(message.content)) continue;
    const text = contentTexts(message.content).join("");
    if (text.trim() !== "") return text.trim();
  }
  return undefined;
}

const JSON_CODE_FENCE_PATTERN = /^```(?:json)?([\s\S]*)```$/i;

/** Finds the JSON value in the answer, since models like to put it in a code block or a sentence. */
function parseAnswer(answer: string): { value: unknown } | { error: string } {
  const text = JSON_CODE_FENCE_PATTERN.exec(answer)?.[1]?.trim() ?? answer;
  try {
    return { value: JSON.parse(text) };
  } catch (error) {
    const likely = findLikelyJson(text);
    try {
      if (likely !== undefined) return { value: JSON.parse(likely) };
    } catch {
      // The error below describes what is wrong with the whole text, which helps more.
    }
    const reason = error instanceof Error && error.message ? `：${error.message}` : "";
    return { error: `不是有效 JSON${reason}` };
  }
}

function findLikelyJson(text: string): string | undefined {
  const start = text.search(/[{[]/);
  const end = text.lastIndexOf(text[start] === "{" ? "}" : "]");
  return start >= 0 && end > start ? text.slice(start, end + 1) : undefined;
}
