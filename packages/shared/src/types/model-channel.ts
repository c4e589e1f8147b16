// Model channels as they are stored and shown: a channel is one connection to one model endpoint. Beside them stand
// the answers that pages get about a channel (its check, its reasoning levels) and the proxy setting.
import type { ContentPolicy } from "../utils/content-scan.ts";

/** Selects the request protocol, the endpoint rules and the headers of a channel. */
export type ModelProvider =
  | "anthropic"
  | "anthropic-compatible"
  | "openai"
  | "openai-responses"
  | "openai-codex"
  | "xai"
  | "deepseek"
  | "google"
  | "kimi-api"
  | "kimi-coding"
  | "opencode-go-openai"
  | "zhipu"
  | "zhipu-coding"
  | "zhipu-coding-team"
  | "ark-coding-plan"
  | "doubao"
  | "doubao-api"
  | "minimax"
  | "qwen"
  | "qwen-anthropic"
  | "qwen-token-plan"
  | "qianfan-token-plan"
  | "xiaomi"
  | "xiaomi-token-plan"
  | "custom";

export type ReasoningLevel = "off" | "minimal" | "low" | "medium" | "high" | "xhigh" | "max";

export type OfficialReasoningMode = "effort" | "adaptive" | "toggle";

export type ModelInputKind = "text" | "image";

/** How a model's server wants to be asked, in the terms of the agent loop and its model catalogue. */
export interface ModelDialect {
  /** The catalogue's provider, such as "deepseek". Absent behind a relay, of which only the models are known. */
  maker?: string;
  /** The agent loop's kind of API. */
  api: string;
  /** The provider's value of each level. Null: not offered. */
  thinkingLevelMap?: Partial<Record<ReasoningLevel, string | null>>;
  /** The agent loop's flags for the fields that a request may have. */
  compat?: Record<string, unknown>;
  /** Dollars for a million tokens. */
  cost?: { input: number; output: number; cacheRead: number; cacheWrite: number };
}

/** What the cloud says about an official model. The personal account writes it and refreshes it. */
export interface OfficialCloudMetadata {
  ownerId: string;
  /** Stays the same on every refresh, so that a channel is never refreshed with another one's data. */
  keyId: string;
  payer: "personal" | "company";
  /** The largest input, in tokens. */
  contextWindow: number;
  /** The largest output, in tokens. */
  maxTokens: number;
  reasoning: boolean;
  /** Absent when the cloud doesn't say, or doesn't know. */
  dialect?: ModelDialect;
  /** When present, outgoing requests are scanned for its terms. */
  contentPolicy?: ContentPolicy;
  input?: ModelInputKind[];
  supportsDeveloperRole?: boolean;
  reasoningLevels?: ReasoningLevel[];
  reasoningMode?: OfficialReasoningMode;
  family?: "GPT" | "Claude" | "GLM" | "Kimi" | "DeepSeek";
  /** Shown under the model's name in the model picker. */
  officialDiscount?: string;
  /** The model may have to be loaded before it answers. */
  loadsSlowly?: boolean;
}

export interface ChannelModel {
  /** The provider's model id. */
  id: string;
  name: string;
  enabled: boolean;
  source?: "manual";
}

export interface ModelChannel {
  id: string;
  /** Absent on channels that older versions let the user configure by hand; those are kept, but never used. */
  officialCloud?: OfficialCloudMetadata;
  name: string;
  provider: ModelProvider;
  baseUrl: string;
  /** Encrypted; on official channels only a placeholder. */
  apiKey: string;
  models: ChannelModel[];
  enabled: boolean;
  createdAt: number;
  updatedAt: number;
}

/** The content of "channels.json". */
export interface ModelChannelsConfig {
  version: number;
  channels: ModelChannel[];
  appliedPresetModelUpdates?: string[];
}

export interface ModelChannelCreateInput {
  name: string;
  provider: ModelProvider;
  baseUrl: string;
  /** In plain text; it is encrypted before it is stored. */
  apiKey: string;
  models: ChannelModel[];
  enabled: boolean;
}

export type ModelChannelUpdateInput = Partial<ModelChannelCreateInput>;

export type ModelChannelTestErrorType =
  | "auth"
  | "permission"
  | "not_found"
  | "rate_limit"
  | "quota"
  | "bad_request"
  | "server"
  | "network"
  | "timeout"
  | "unknown";

export interface ModelChannelTestResult {
  success: boolean;
  /** Shown to the user. */
  message: string;
  errorType?: ModelChannelTestErrorType;
  statusCode?: number;
  /** What the gateway said, shortened and without credentials. */
  detail?: string;
}

export interface ModelChannelPlanQuota {
  provider: string;
  updatedAt: number;
  supported: false;
  windows: never[];
  message: string;
}

/** The reasoning levels that a model offers, for the reasoning selector and for a run's own level. */
export interface ReasoningCapability {
  source: "profile" | "pi-catalog" | "official-cloud";
  /** In ascending order, never empty. */
  levels: ReasoningLevel[];
  defaultLevel: ReasoningLevel;
  /** Only with the source "official-cloud". */
  mode?: OfficialReasoningMode;
}

/** A model that delegated work may use. */
export interface DelegationModelChoice {
  channelId: string;
  channelName: string;
  modelId: string;
  modelName: string;
}

export interface ProxySettings {
  enabled: boolean;
  /** "system": the detected system proxy; "manual": `manualUrl`. */
  mode: "system" | "manual";
  /** User name and password read "***" in what a page receives. */
  manualUrl: string;
}

export interface SystemProxyDetection {
  success: boolean;
  proxyUrl?: string;
  /** Shown to the user. */
  message: string;
}
