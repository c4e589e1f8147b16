// Model channels as they are stored and shown. A channel is a connection to one endpoint for models. This file also
// contains what pages learn about a channel, such as its reasoning levels, and the proxy setting.
import type { ContentPolicy } from "../utils/content-scan.ts";

/** Decides about the protocol, the addresses and the headers of a channel's requests. */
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

/** How requests to a model must be written, in the terms of the agent loop and its catalogue of models. */
export interface ModelDialect {
  /**
   * The provider in the catalogue, such as "deepseek". Absent for a service that passes requests on to other providers,
   * because only its models are known.
   */
  maker?: string;
  /** The kind of API, as the agent loop calls it. */
  api: string;
  /** For each reasoning level, the value that the provider expects. Null if the model doesn't offer the level. */
  thinkingLevelMap?: Partial<Record<ReasoningLevel, string | null>>;
  /** The agent loop's options for the fields that a request can have. */
  compat?: Record<string, unknown>;
  /** The price of a million tokens in dollars. */
  cost?: { input: number; output: number; cacheRead: number; cacheWrite: number };
}

/** What the cloud reports about an official model. The personal account stores and updates it. */
export interface OfficialCloudMetadata {
  ownerId: string;
  /** Stays the same when the data is updated, so that a channel never gets the data of another one. */
  keyId: string;
  payer: "personal" | "company";
  /** The largest input, in tokens. */
  contextWindow: number;
  /** The largest output, in tokens. */
  maxTokens: number;
  reasoning: boolean;
  /** Absent if the cloud doesn't report it or doesn't know it. */
  dialect?: ModelDialect;
  /** If present, requests are searched for the terms in it before they are sent. */
  contentPolicy?: ContentPolicy;
  input?: ModelInputKind[];
  supportsDeveloperRole?: boolean;
  reasoningLevels?: ReasoningLevel[];
  reasoningMode?: OfficialReasoningMode;
  family?: "GPT" | "Claude" | "GLM" | "Kimi" | "DeepSeek";
  /** Shown under the model's name in the model picker. */
  officialDiscount?: string;
  /** True if the model may have to be loaded before it answers. */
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
  /** Absent for channels that users have configured in older versions. These are kept, but never used. */
  officialCloud?: OfficialCloudMetadata;
  name: string;
  provider: ModelProvider;
  baseUrl: string;
  /** The encrypted key. Official channels only have a placeholder. */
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
  /** The key in plain text, which is encrypted before it is stored. */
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
  /** The answer of the gateway, shortened and without credentials. */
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
  /** The levels from the lowest to the highest. There is always at least one. */
  levels: ReasoningLevel[];
  defaultLevel: ReasoningLevel;
  /** Only present if the source is "official-cloud". */
  mode?: OfficialReasoningMode;
}

/** A model that can be used for delegated work. */
export interface DelegationModelChoice {
  channelId: string;
  channelName: string;
  modelId: string;
  modelName: string;
}

export interface ProxySettings {
  enabled: boolean;
  /** With "system", the proxy from the system's settings is used, and with "manual" that in `manualUrl`. */
  mode: "system" | "manual";
  /** In what pages receive, the user name and the password are replaced with "***". */
  manualUrl: string;
}

export interface SystemProxyDetection {
  success: boolean;
  proxyUrl?: string;
  /** Shown to the user. */
  message: string;
}
