// Speaks OpenAI's chat completions, which many providers offer.
import type { ModelProvider } from "@velmora/shared/types/model-channel.ts";
import type {
  ContinuationMessage,
  ImageAttachmentData,
  ProviderAdapter,
  ProviderRequest,
  ProviderStreamEvent,
  StreamRequestInput,
  TitleRequestInput,
} from "@velmora/shared/types/provider-adapter.ts";
import { resolveOpenAIChatCompletionsUrl } from "./base-urls.ts";
import { describeFailure, type ProviderFailure, parsePayload } from "./stream-payload.ts";

const TITLE_MAX_TOKENS = 2048;

export class OpenAIAdapter implements ProviderAdapter {
  readonly providerType: ModelProvider;

  constructor(providerType: ModelProvider = "openai") {
    this.providerType = providerType;
  }

  buildStreamRequest<Attachment>(input: StreamRequestInput<Attachment>): ProviderRequest {
    const { modelId, tools = [], continuationMessages = [] } = input;
    return this.#request(input, {
      model: modelId,
      messages: [...toOpenAIMessages(input), ...continuationMessages.flatMap(toContinuation)],
      stream: true,
      ...(tools.length > 0 && {
        tools: tools.map(({ name, description, parameters }) => ({
          type: "function",
          function: { name, description, parameters },
        })),
      }),
    });
  }

  parseSSELine(data: string): ProviderStreamEvent[] {
    const payload = parsePayload<StreamPayload>(data);
    if (payload?.error) return [{ type: "error", error: describeFailure(payload.error) ?? "Unknown provider error" }];
    const [choice] = payload?.choices ?? [];
    const { content, reasoning_content: reasoning, tool_calls: calls } = choice?.delta ?? {};
    const events: ProviderStreamEvent[] = [];
    if (content) events.push({ type: "chunk", delta: content });
    if (reasoning) events.push({ type: "reasoning", delta: reasoning });
    for (const call of calls ?? []) events.push(...readToolCall(call));
    if (choice?.finish_reason === "tool_calls") events.push({ type: "done", stopReason: "tool_use" });
    return events;
  }

  buildTitleRequest(input: TitleRequestInput): ProviderRequest {
    return this.#request(input, {
      model: input.modelId,
      messages: [{ role: "user", content: input.prompt }],
      max_tokens: TITLE_MAX_TOKENS,
      ...(input.modelId.startsWith("deepseek-v4-") && { thinking: { type: "disabled" } }),
    });
  }

  /** An answer that its limit cut off is no title. */
  parseTitleResponse(body: unknown): string | null {
    const { choices } = (body ?? {}) as { choices?: { finish_reason?: string; message?: { content?: string } }[] };
    const [choice] = choices ?? [];
    return (choice?.finish_reason !== "length" && choice?.message?.content) || null;
  }

  #request({ baseUrl, apiKey }: { baseUrl: string; apiKey: string }, body: object): ProviderRequest {
    return {
      url: resolveOpenAIChatCompletionsUrl(baseUrl, this.providerType),
      headers: openAIHeaders(apiKey),
      body: JSON.stringify(body),
    };
  }
}

export function openAIHeaders(apiKey: string): Record<string, string> {
  return { Authorization: `Bearer ${apiKey}`, "content-type": "application/json" };
}

export function toDataUrl({ mediaType, data }: ImageAttachmentData): string {
  return `data:${mediaType};base64,${data}`;
}

function toOpenAIMessages<Attachment>(input: StreamRequestInput<Attachment>): object[] {
  const { systemMessage, history, userMessage, attachments, readImageAttachments } = input;
  const earlier = history
    .filter((message) => message.role !== "system")
    .map(({ role, content, reasoning, attachments: attached }) => {
      if (role === "assistant") return { role, content, ...(reasoning && { reasoning_content: reasoning }) };
      return {
        role: "user",
        content: attached?.length ? withImages(content, readImageAttachments(attached)) : content,
      };
    });
  return [
    ...(systemMessage ? [{ role: "system", content: systemMessage }] : []),
    ...earlier,
    { role: "user", content: withImages(userMessage, readImageAttachments(attachments)) },
  ];
}

function withImages(text: string, images: ImageAttachmentData[]): string | object[] {
  if (images.length === 0) return text;
  const parts = images.map((image) => ({ type: "image_url", image_url: { url: toDataUrl(image) } }));
  return text ? [...parts, { type: "text", text }] : parts;
}

function toContinuation(turn: ContinuationMessage): object[] {
  if (turn.role === "tool") {
    return turn.results.map(({ toolCallId, content }) => ({ role: "tool", content, tool_call_id: toolCallId }));
  }
  const calls = turn.toolCalls.map(({ id, name, arguments: input }) => ({
    id,
    type: "function",
    function: { name, arguments: JSON.stringify(input) },
  }));
  return [{ role: "assistant", content: turn.content || null, tool_calls: calls }];
}

interface StreamPayload {
  choices: { delta?: Delta; finish_reason?: string | null }[];
  error: ProviderFailure | string | null;
}

interface Delta {
  content?: string | null;
  reasoning_content?: string | null;
  tool_calls?: ToolCallPiece[] | null;
}

interface ToolCallPiece {
  index?: number;
  id?: string;
  function?: { name?: string; arguments?: string };
}

/** Only the first piece of a call has its name, and often its id. The index says where later pieces belong. */
function readToolCall({ index, id, function: piece }: ToolCallPiece): ProviderStreamEvent[] {
  const metadata = index === undefined ? undefined : { outputIndex: index };
  const events: ProviderStreamEvent[] = [];
  if (piece?.name) {
    events.push({ type: "tool_call_start", toolCallId: id || `tc_${index ?? 0}`, toolName: piece.name, metadata });
  }
  if (piece?.arguments) {
    events.push({ type: "tool_call_delta", toolCallId: id ?? "", argumentsDelta: piece.arguments, metadata });
  }
  return events;
}
