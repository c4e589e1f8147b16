// The types that features use to call a model directly. An adapter for each provider turns them into the provider's own
// requests, and its answers back into these types.
import type { ModelDialect, ModelProvider } from "./model-channel.ts";

/**
 * How requests to a model must be written, and how long its answers can be. This is known from the catalogue of models.
 */
export interface ModelManner extends Omit<ModelDialect, "cost"> {
  /** False if the model can't think, or if nobody knows how to request it. */
  reasoning: boolean;
  /** The maximum length of an answer including its thoughts, in tokens. */
  maxTokens: number;
}

export interface ImageAttachmentData {
  /** The MIME type. */
  mediaType: string;
  /** The image in base64, without a prefix. */
  data: string;
}

export interface ProviderHistoryMessage<Attachment = unknown> {
  role: "user" | "assistant" | "system";
  content: string;
  attachments?: Attachment[];
  /** The thoughts in an earlier answer, and the model that has written them. */
  reasoning?: string;
  model?: string;
}

export interface ProviderToolDefinition {
  name: string;
  description: string;
  /** The arguments, as a JSON schema of type "object". */
  parameters: Record<string, unknown>;
}

export interface ThinkingBlock {
  thinking: string;
  signature?: string;
  /** Thoughts that the provider doesn't show, in its own form. */
  redacted?: string;
}

export interface ToolCallMetadata {
  itemId?: string;
  /** The value that the provider has given. */
  outputIndex?: number | string;
  /** Fields of the call that only its provider understands, such as the signature of the thought before it. */
  own?: Record<string, unknown>;
}

export interface ProviderToolCall {
  id: string;
  name: string;
  arguments: Record<string, unknown>;
  metadata: ToolCallMetadata;
}

export interface ChatToolResult {
  toolCallId: string;
  content: string;
  isError?: boolean;
}

/** A message from the rounds of tool calls that already belong to the present answer. */
export type ContinuationMessage =
  | {
      role: "assistant";
      content: string;
      reasoning: string;
      thinkingBlocks: ThinkingBlock[];
      toolCalls: ProviderToolCall[];
      items: object[];
    }
  | { role: "tool"; results: ChatToolResult[] };

/** A request for an answer that arrives in pieces. It is the same for all providers. */
export interface StreamRequestInput<Attachment = unknown> {
  /** The address as it is stored in the channel. */
  baseUrl: string;
  apiKey: string;
  modelId: string;
  manner: ModelManner;
  /** The earlier messages, beginning with the oldest. */
  history: ProviderHistoryMessage<Attachment>[];
  userMessage: string;
  systemMessage?: string;
  /** The attachments of the new user message. */
  attachments?: Attachment[];
  /** Returns the images among the attachments, in the same order. */
  readImageAttachments(attachments: Attachment[] | undefined): ImageAttachmentData[];
  /** If absent, the model thinks as little as possible. */
  thinkingEnabled?: boolean;
  /** Only set for answers that must be short. */
  maxTokens?: number;
  tools?: ProviderToolDefinition[];
  continuationMessages?: ContinuationMessage[];
}

/** A request that is sent with POST. */
export interface ProviderRequest {
  url: string;
  headers: Record<string, string>;
  /** JSON text. */
  body: string;
}

export type ProviderStreamEvent =
  | { type: "chunk"; delta: string }
  | { type: "reasoning"; delta: string }
  | { type: "reasoning_signature"; signature: string }
  | { type: "reasoning_block_start"; redacted?: string }
  /** The present block of the answer has ended, whatever its kind. */
  | { type: "reasoning_block_stop" }
  /** A tool call begins, or its first data is repeated. */
  | { type: "tool_call_start"; toolCallId: string; toolName: string; metadata?: ToolCallMetadata }
  | {
      type: "tool_call_delta";
      /** Empty if the provider doesn't say to which call this belongs. */
      toolCallId: string;
      argumentsDelta: string;
      /** Replaces all arguments that were received for the call so far. */
      finalArguments?: string;
      metadata?: ToolCallMetadata;
    }
  /** A finished part of the answer in the provider's own form, if later requests must contain it like that. */
  | { type: "item"; item: object }
  | { type: "done"; stopReason?: string }
  | { type: "error"; error: string };

/**
 * Translates requests and answers for one provider. It has no state, so a single one can be used for all requests at
 * once.
 */
export interface ProviderAdapter {
  /** The name of the provider in errors and logs. */
  readonly providerType: ModelProvider;
  buildStreamRequest<Attachment>(input: StreamRequestInput<Attachment>): ProviderRequest;
  /** Reads the content of a "data:" line. Never throws. */
  parseSSELine(data: string): ProviderStreamEvent[];
}

/** Everything that was received for one answer. */
export interface ProviderStreamResult {
  content: string;
  reasoning: string;
  thinkingBlocks: ThinkingBlock[];
  toolCalls: ProviderToolCall[];
  /** The complete answer, if the provider gives it in parts of its own form. */
  items: object[];
  stopReason?: string;
}
