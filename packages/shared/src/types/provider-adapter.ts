// The records that cross the border between a feature that calls a model directly and the adapter that speaks the
// provider's protocol. Features know only these; adapters turn them into requests and answers of their provider.
import type { ModelDialect, ModelProvider } from "./model-channel.ts";

/** How a model wants to be asked, and how much it can write. The model catalogue knows it. */
export interface ModelManner extends Omit<ModelDialect, "cost"> {
  /** False when the model can't think, or nobody knows how to ask it to. */
  reasoning: boolean;
  /** The longest answer with its thoughts, in tokens. */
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
  /** The reasoning that an earlier answer streamed, and the model that gave it. */
  reasoning?: string;
  model?: string;
}

export interface ProviderToolDefinition {
  name: string;
  description: string;
  /** A JSON schema of an object. */
  parameters: Record<string, unknown>;
}

export interface ThinkingBlock {
  thinking: string;
  signature?: string;
  /** Thoughts that the provider shows to nobody, in its own form. */
  redacted?: string;
}

export interface ToolCallMetadata {
  itemId?: string;
  /** As the provider gave it. */
  outputIndex?: number | string;
  /** Members of the call that only its provider understands, such as the signature of the thought before it. */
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

/** One turn of the tool rounds that already belong to the answer being made. */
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

/** One streaming request, whatever the provider. */
export interface StreamRequestInput<Attachment = unknown> {
  /** As the channel stores it. */
  baseUrl: string;
  apiKey: string;
  modelId: string;
  manner: ModelManner;
  /** Oldest first. */
  history: ProviderHistoryMessage<Attachment>[];
  userMessage: string;
  systemMessage?: string;
  /** Of the new user message. */
  attachments?: Attachment[];
  /** Gives the images among the attachments, in their order. */
  readImageAttachments(attachments: Attachment[] | undefined): ImageAttachmentData[];
  /** Without it the model thinks as little as it can. */
  thinkingEnabled?: boolean;
  /** For answers that have to be short. */
  maxTokens?: number;
  tools?: ProviderToolDefinition[];
  continuationMessages?: ContinuationMessage[];
}

/** Always sent with POST. */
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
  /** The current content block ended, whatever its kind. */
  | { type: "reasoning_block_stop" }
  /** A tool call begins, or its header is repeated. */
  | { type: "tool_call_start"; toolCallId: string; toolName: string; metadata?: ToolCallMetadata }
  | {
      type: "tool_call_delta";
      /** Empty when the provider doesn't say which call it belongs to. */
      toolCallId: string;
      argumentsDelta: string;
      /** Replaces everything gathered for the call. */
      finalArguments?: string;
      metadata?: ToolCallMetadata;
    }
  /** A finished part of the answer in the form in which the provider wants it back, where that is its own. */
  | { type: "item"; item: object }
  | { type: "done"; stopReason?: string }
  | { type: "error"; error: string };

/** Speaks one provider's protocol. It keeps no state, so one instance serves every request at once. */
export interface ProviderAdapter {
  /** Names the provider in failure texts and logs. */
  readonly providerType: ModelProvider;
  buildStreamRequest<Attachment>(input: StreamRequestInput<Attachment>): ProviderRequest;
  /** Reads the payload of one "data:" line; never throws. */
  parseSSELine(data: string): ProviderStreamEvent[];
}

/** Everything that one streamed answer gathered. */
export interface ProviderStreamResult {
  content: string;
  reasoning: string;
  thinkingBlocks: ThinkingBlock[];
  toolCalls: ProviderToolCall[];
  /** The whole answer, where the provider gives it in parts of its own form. */
  items: object[];
  stopReason?: string;
}
