// What a person has to set on a model server of their own, such as Ollama or LM Studio.
import { createRequire } from "node:module";
import { estimateTokens } from "@velmora/shared/utils/estimate-tokens.ts";
import type { ModelBody } from "./gateway.ts";
import { LEAST_INPUT_TOKENS, type OfferedModel } from "./model-offer.ts";

export const LARGER_CONTEXT =
  "请把它的上下文长度设为 32768 或更大，再重试：Ollama 用环境变量 OLLAMA_CONTEXT_LENGTH=32768 启动，LM Studio 在加载模型时调大 Context Length，llama.cpp 加上参数 -c 32768，vLLM 加上 --max-model-len 32768。";

/** Without a conversation before it, a question can't be summarised. */
export function sayTooLongAtFirst(host: string, { messages, input }: ModelBody): string | undefined {
  const items: ModelBody[] = [messages, input].find(Array.isArray) ?? [];
  const isFirst = items.every(({ role, type }) => role !== "assistant" && type !== "function_call");
  return isFirst ? `${host} 的上下文放不下第一条消息和所需的说明。${LARGER_CONTEXT}` : undefined;
}

/** No server has a smaller context. */
const LEAST_CONTEXT = 1000;

/** What Ollama reads as installed, in older and newer versions. A question hardly ever has just this size by chance. */
const INSTALLED_CONTEXTS = [2048, 4096];

/** The instructions and tools of a chat are shorter, those of a work longer. */
const LONGEST_OF_CHATS = 4000;

const PICTURE = /data:[\w/+.-]+;base64,[^"]+/g;

/** Some servers drop the beginning of a long question without a word. `length` is how much this one reads, if it has told. */
export function sayCutOff(
  host: string,
  { messages, tools }: ModelBody,
  readTokens: number,
  length = LEAST_INPUT_TOKENS,
): string | undefined {
  const sizeOf = (part: unknown) => estimateTokens(JSON.stringify(part).replaceAll(PICTURE, ""));
  const sent = sizeOf([messages, tools]);
  const answered = messages.findLastIndex(({ role }: ModelBody) => role === "assistant");
  // Some servers keep what they have read, and only count what is new to them, such as the result of a tool.
  const isNew = answered >= 0 && readTokens < LEAST_CONTEXT + 1.5 * sizeOf(messages.slice(answered));
  // Servers count differently from this estimate, so only a large difference says something.
  const leastRatio = INSTALLED_CONTEXTS.includes(readTokens) ? 1.5 : 3;
  const isMuchLonger = !isNew && readTokens * leastRatio <= sent;
  // A chat may forget how it began, but a work may not.
  const always = [messages[0], tools];
  const needed = sizeOf(always) > LONGEST_OF_CHATS ? sent : sizeOf([always, messages.at(-1)]);
  // If more was read, the length has changed.
  const hasNoRoom = length < LEAST_INPUT_TOKENS && readTokens <= length && length < needed;
  if (readTokens < LEAST_CONTEXT || !(isMuchLonger || hasNoRoom)) return undefined;
  return `${host} 只读了 ${readTokens} 个 token，而这次发送了约 ${Math.round(sent / 1000)}000 个，前面的内容都被丢掉了，所以这个回答不可信。${LARGER_CONTEXT}`;
}

/**
 * vLLM refuses a question that has room, if the longest answer has none beside it. Without that limit, an answer may fill what is
 * left. Undefined if that wouldn't help, or if the protocol wants a limit.
 */
export function withoutAnswerLimit({ catalog }: OfferedModel, body: ModelBody, said: string): ModelBody | undefined {
  const [, length] = /maximum context length is (\d+)/.exec(said) ?? [];
  const [, input] = /(\d+) (?:in the messages|input tokens)/.exec(said) ?? [];
  if (!catalog.loads_slowly || catalog.protocol !== "openai") return undefined;
  if (!length || !input || Number(input) >= Number(length)) return undefined;
  const { max_tokens, max_completion_tokens, ...rest } = body;
  return rest;
}

const NO_MEMORY = /requires more system memory|insufficient (?:system )?(?:memory|resources)|out of memory/i;

export const lacksMemory = (said: string): boolean => NO_MEMORY.test(said);

export const sayNoMemory = (host: string, model: unknown, said: string): string | undefined =>
  lacksMemory(said) ? `${host} 所在电脑的内存不够运行 ${model}。请关闭一些程序再重试，或换一个更小的模型。` : undefined;

let patient: object | undefined;

/** Node's own limit is five minutes without a word, in which a large model isn't even loaded. It then begins anew. */
export function withoutTimeLimit(): object {
  // Loaded only here, since it is large.
  const { Agent, Dispatcher1Wrapper } = createRequire(import.meta.url)("undici") as typeof import("undici");
  patient ??= new Dispatcher1Wrapper(new Agent({ headersTimeout: 0, bodyTimeout: 0 }));
  return { dispatcher: patient };
}
