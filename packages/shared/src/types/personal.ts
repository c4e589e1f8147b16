// The personal account as the core, the account pages and the personal service see it: who is signed in, which models
// the service offers, what was spent, and the account's memory and usage records. Field names in snake case come from
// the service and are passed on as they are.
import type { ModelDialect, ReasoningLevel } from "./model-channel.ts";

/** The signed-in user. Further fields of the service pass through unchanged. */
export interface PersonalUser {
  id: number;
  username: string;
  display_name?: string;
  email?: string;
  email_verified?: boolean;
  /**
   * The address of the service when the account was created. The data folder is named after it, even if the service has
   * another address now.
   */
  data_origin?: string;
}

/** The protocols that can be used for requests to a model. */
export type PersonalModelProtocol = "anthropic" | "openai" | "openai-responses";

/** One model of the service's catalogue. */
export interface PersonalCatalogModel {
  id: string;
  name: string;
  protocol: PersonalModelProtocol;
  max_input_tokens: number;
  max_output_tokens: number;
  reasoning: boolean;
  /** Absent if the service doesn't know how requests to the model must be written. */
  dialect?: ModelDialect;
  content_policy?: { version: string; terms: string[] };
  input_modalities: ("text" | "image")[];
  supports_developer_role?: boolean;
  reasoning_levels?: ReasoningLevel[];
  reasoning_mode?: "effort" | "adaptive" | "toggle";
  family?: "gpt" | "claude" | "glm" | "kimi" | "deepseek" | "other";
  display_discount?: string;
  /** True if the model's server is in the person's own network. It may have to load the model before it answers. */
  loads_slowly?: boolean;
}

/** The abilities for which the service needs providers of their own. */
export type ProvidedAbility = "voice" | "image" | "video";
/** The abilities that have no provider. For each, a sentence tells the person where to enter one. */
export type MissingAbilities = Partial<Record<ProvidedAbility, string>>;

/** A request to a model, as it was charged to the account. All amounts in yuan are texts with decimal numbers. */
export interface PersonalQuotaRequest {
  id: string;
  /** The session for which the request was made, or an empty text. */
  session_id: string;
  model_id: string;
  state: string;
  /** Null if nothing was charged yet, or if the service never learned how much was used. */
  charged_cny: string | null;
  /** Epoch milliseconds. */
  created: number;
}

export interface PersonalQuota {
  balance_cny: string;
  used_cny: string;
  requests: PersonalQuotaRequest[];
}

export interface PaymentConfig {
  enabled: boolean;
  amounts_cny: number[];
  custom_min_cny?: number;
  custom_max_cny?: number;
  currency: "CNY";
  credit_currency: "CNY";
  disabled_reason: string | null;
  /** Further information from the service, for example how to get credit if payments aren't possible. */
  notice?: string;
}

export interface PaymentOrder {
  id: string;
  status: "PENDING" | "PAID" | "CLOSED" | "FAILED";
  amount_cny: string;
  code_url?: string | null;
  expires_at: string;
  created_at: string;
  wallet_id: string;
  payer: "personal";
}

export interface PersonalPayments {
  config: PaymentConfig;
  orders: PaymentOrder[];
  /** Why the payments couldn't be read. */
  error?: string;
}

/** Gifts and invitations, as the service returns them. */
export interface GrowthOverview {
  /** Null if there is no campaign for invitations at the moment. */
  activity: { name: string; reward_percent: number; ends_at: string } | null;
  code: string;
  share_url: string;
  invited: number;
  reward_cny: string;
  /** Null if the account has no inviter. */
  binding: { reward_percent: number; ends_at: string } | null;
  credits: { id: string; note: string; created_at: string; amount_cny: string }[];
}

export interface PersonalAccountSnapshot {
  user: PersonalUser | null;
  origin: string;
  models: PersonalCatalogModel[];
  missing?: MissingAbilities;
  quota: PersonalQuota | null;
  /** Absent if nobody is signed in. */
  payments?: PersonalPayments;
  works: never[];
  projects: never[];
  skills: never[];
  connections: never[];
  approvals: never[];
  activeId: null;
  notice?: string;
}

/** The topics of personal memory, in the order in which they are shown. */
export const MEMORY_TOPICS = ["工作背景", "表达偏好", "设计偏好", "工作习惯", "长期目标"] as const;

export type MemoryTopic = (typeof MEMORY_TOPICS)[number];

/** Where a memory entry comes from. */
export interface PersonalMemorySource {
  sessionId: string;
  messageId: string;
  quote: string;
  kind: "explicit" | "automatic" | "manual";
  at: number;
}

export interface PersonalMemoryEntry {
  id: string;
  topic: MemoryTopic;
  content: string;
  updatedAt: number;
  sources: PersonalMemorySource[];
}

export interface PersonalMemoryState {
  /** If false, runs get no memory. */
  enabled: boolean;
  /** Whether the service may add entries from conversations by itself. */
  automatic: boolean;
  /** The number of the present version. Each change must contain the number that was last seen. */
  revision: number;
  entries: PersonalMemoryEntry[];
}

/** A day in the local log of usage. */
export interface PersonalUsageSnapshot {
  enabled: boolean;
  uploadEnabled: false;
  /** The days with records, as year-month-day, beginning with the latest. */
  dates: string[];
  date: string;
  bytes: number;
  count: number;
  workCount: number;
  runsStarted: number;
  runsFinished: number;
  unreadableLines: number;
  writeFailures: number;
  /** The last records of the day, beginning with the latest. */
  events: { eventId: string; recordedAt: string; type: string; sessionId?: string; preview: string }[];
}

/** The account that provides the models, as the core sees it. */
export interface ModelAccount {
  /** Returns the id of the signed-in user as text, as it is stored in channels. */
  ownerId(): string | null;
  /** Returns a new key for the channel. Refused if the channel doesn't belong to the signed-in user. */
  authorize(channelId: string, sessionId?: string, label?: string): Promise<string>;
  release(credential: string): Promise<void>;
  /** Returns the abilities that the service doesn't have yet. */
  missingAbilities(): MissingAbilities;
  /** Updates the channels to match the list of models. Absent for a cloud, whose list rarely changes. */
  readModels?(): Promise<void>;
}
