// Adapts requests to their provider. The agent loop and the chats can't do that, since they only know the address of
// this service, and tools come from anywhere.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import type { ModelBody } from "./gateway.ts";
import { isOfMaker } from "./model-catalog.ts";
import type { OfferedModel } from "./model-offer.ts";
import { makeConversationPlain } from "./plain-conversation.ts";
import { mendToolSchema, type SchemaTaste } from "./tool-schemas.ts";

/** Returns the provider's signature of a tool call by the call's id. */
export type FindSignature = (callId: string) => string | undefined;

/**
 * Models that are only served whole, or whose templates take everything. Behind a relay their own server may answer,
 * which refuses an answer that was taken apart.
 */
const TAKES_ALL = /gpt(?!-oss)|\bo[1-9]\b|claude|gemini|deepseek|kimi|moonshot|glm|qwen|minimax|grok/i;

export function fitRequest(
  { catalog, provider }: OfferedModel,
  body: ModelBody,
  findSignature: FindSignature,
): ModelBody {
  const { id, protocol, dialect } = catalog;
  const isForTemplates = provider !== undefined && !dialect?.maker && !isOfMaker(provider.baseUrl);
  const isGemini = dialect?.maker === "google" || (!dialect?.maker && /gemini/i.test(id));
  const takesAnything = TAKES_ALL.test(id);
  const hasTypesWithin = /kimi|moonshot/i.test(`${dialect?.maker} ${id}`);
  const taste = { isPlain: isGemini, hasTypesWithin, isForTemplates, takesAnything };
  const fitted = mendTools(body, taste);
  if (protocol === "openai-responses")
    return { ...fitted, ...(Array.isArray(fitted.input) && withWholeThoughts(fitted)) };
  if (protocol === "anthropic") return mayThink(fitted) ? fitted : { ...fitted, thinking: { type: "disabled" } };
  // For streamed answers, the usage must be requested. Some providers refuse that.
  const { stream_options, ...rest } = fitted;
  const asksUsage = body.stream && dialect?.maker !== "mistral";
  const isPlain = isForTemplates && !takesAnything && Array.isArray(rest.messages);
  return {
    ...rest,
    ...(isPlain && { messages: makeConversationPlain(rest.messages) }),
    ...(asksUsage && { stream_options: { ...stream_options, include_usage: true } }),
    ...(isGemini && { messages: withSignatures(fitted.messages, findSignature, dialect?.maker === "google") }),
  };
}

// --- Tools -----------------------------------------------------------------------------------------------------------

/** Tools are in the request's own list, and also in the conversation if some were added later. */
function mendTools(body: ModelBody, taste: SchemaTaste): ModelBody {
  const mendAll = (tools: unknown) => (Array.isArray(tools) ? tools.map((tool) => mendTool(tool, taste)) : tools);
  const mendItem = (item: ModelBody): ModelBody => {
    if (Array.isArray(item?.tools)) return { ...item, tools: mendAll(item.tools) };
    if (item?.role !== "system" || !Array.isArray(item.content)) return item;
    const content = item.content.map((block: ModelBody) =>
      block.tool?.definition
        ? { ...block, tool: { ...block.tool, definition: mendTool(block.tool.definition, taste) } }
        : block,
    );
    return { ...item, content };
  };
  const list = (name: "messages" | "input") => Array.isArray(body[name]) && { [name]: body[name].map(mendItem) };
  return { ...body, ...(body.tools && { tools: mendAll(body.tools) }), ...list("messages"), ...list("input") };
}

function mendTool(tool: ModelBody, taste: SchemaTaste): ModelBody {
  if (isRecord(tool?.function)) return { ...tool, function: mendTool(tool.function, taste) };
  const name = ["parameters", "input_schema"].find((candidate) => isRecord(tool?.[candidate]));
  return name ? { ...tool, [name]: mendToolSchema(tool[name], taste) } : tool;
}

// --- Thoughts --------------------------------------------------------------------------------------------------------

const isThought = ({ type }: ModelBody) => type === "thinking" || type === "redacted_thinking";

/**
 * False in a round of tools that another model has begun: older Claude models refuse to think there without thoughts of
 * their own.
 */
function mayThink({ thinking, messages }: ModelBody): boolean {
  if (thinking?.type !== "enabled" || !Array.isArray(messages)) return true;
  const blocksOf = ({ content }: ModelBody): ModelBody[] => (Array.isArray(content) ? content : []);
  const isInRound = blocksOf(messages.at(-1)!).some(({ type }) => type === "tool_result");
  const [first] = blocksOf(messages.findLast(({ role }) => role === "assistant") ?? {});
  return !isInRound || !first || isThought(first);
}

/** The request without thoughts, for a provider that has refused them. */
export function withoutThoughts(model: OfferedModel, body: ModelBody): ModelBody {
  const { input, messages } = body;
  const bare = {
    ...body,
    ...(input && { input: input.filter(({ type }: ModelBody) => type !== "reasoning") }),
    ...(messages && {
      messages: messages.flatMap((message: ModelBody) => {
        if (message.role !== "assistant" || !Array.isArray(message.content)) return [message];
        const content = message.content.filter((block: ModelBody) => !isThought(block));
        return content.length > 0 ? [{ ...message, content }] : [];
      }),
    }),
  };
  return fitRequest(model, bare, () => undefined);
}

/**
 * Removes thoughts without content, since the provider would refuse them. Items that belong to them get another id or
 * none, because the provider would look for the thoughts by the old one.
 */
function withWholeThoughts({ input }: ModelBody): { input: ModelBody[] } {
  let isLost = true;
  const kept = (input as ModelBody[]).flatMap((item, index) => {
    if (item.type === "reasoning") {
      isLost = !item.encrypted_content;
      return isLost ? [] : [item];
    }
    const isAnswer = item.type?.endsWith("_call") || (item.type === "message" && item.role === "assistant");
    if (!isAnswer) isLost = true;
    if (!isAnswer || !isLost || item.id === undefined) return [item];
    const { id: _unknown, ...rest } = item;
    return [item.type === "message" ? { ...rest, id: `msg_${index}` } : rest];
  });
  return { input: kept };
}

/**
 * Replaces the missing signature in the calls of other models. Only sent if a signature is required, since other
 * servers may not accept it.
 */
const NO_SIGNATURE = "skip_thought_signature_validator";

function withSignatures(messages: unknown, findSignature: FindSignature, mustSign: boolean): unknown {
  if (!Array.isArray(messages)) return messages;
  return messages.map((message: ModelBody) => {
    if (!Array.isArray(message.tool_calls)) return message;
    const known = message.tool_calls.map(({ id }: ModelBody) => findSignature(String(id)));
    const isUnsigned = mustSign && known.every((signature) => signature === undefined);
    return {
      ...message,
      tool_calls: message.tool_calls.map((call: ModelBody, index: number) => {
        const signature = known[index] ?? (isUnsigned && index === 0 ? NO_SIGNATURE : undefined);
        return signature ? { ...call, extra_content: { google: { thought_signature: signature } } } : call;
      }),
    };
  });
}

/** The tool calls with a signature in an answer or in a part of a streamed one. */
export function signedCalls(answer: ModelBody): [callId: string, signature: string][] {
  return (answer.choices ?? []).flatMap(({ delta, message }: ModelBody) =>
    ((delta ?? message)?.tool_calls ?? []).flatMap(({ id, extra_content }: ModelBody) => {
      const signature = extra_content?.google?.thought_signature;
      return id && signature ? [[String(id), String(signature)]] : [];
    }),
  );
}
