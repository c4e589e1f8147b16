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
  /** The service's address when the account was made. Its data folder is named after that one, wherever the service is now. */
  data_origin?: string;
}

/** The protocols that a model can be asked in. */
export type PersonalModelProtocol = "anthropic" | "openai" | "openai-responses";

/** One model of the service's catalogue. */
export interface PersonalCatalogModel {
  id: string;
  name: string;
  protocol: PersonalModelProtocol;
  max_input_tokens: number;
  max_output_tokens: number;
  reasoning: boolean;
  /** Absent when the service doesn't know how the model wants to be asked. */
  dialect?: ModelDialect;
  content_policy?: { version: string; terms: string[] };
  input_modalities: ("text" | "image")[];
  supports_developer_role?: boolean;
  reasoning_levels?: ReasoningLevel[];
  reasoning_mode?: "effort" | "adaptive" | "toggle";
  family?: "gpt" | "claude" | "glm" | "kimi" | "deepseek" | "other";
  display_discount?: string;
  /** The model's server is in the person's own network. It may have to load the model before it answers. */
  loads_slowly?: boolean;
}

/** The abilities for which the service needs a provider of their own. */
export type ProvidedAbility = "voice" | "image" | "video";
/** The abilities without a provider, each with a sentence that tells the person where to enter one. */
export type MissingAbilities = Partial<Record<ProvidedAbility, string>>;

/** One request to a model, as it was booked. Amounts in yuan are decimal texts throughout. */
export interface PersonalQuotaRequest {
  id: string;
  /** The session it was booked for, or an empty text. */
  session_id: string;
  model_id: string;
  state: string;
  /** Null while nothing was charged, or when the usage never became known. */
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
  /** What the service has to add, such as how to get credit where nobody can pay. */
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
  /** Why the payments could not be read. */
  error?: string;
}

/** Gifts and invitations, as the service returns them. */
export interface GrowthOverview {
  /** Null while no invitation campaign is open. */
  activity: { name: string; reward_percent: number; ends_at: string } | null;
  code: string;
  share_url: string;
  invited: number;
  reward_cny: string;
  /** Null while no inviter is bound. */
  binding: { reward_percent: number; ends_at: string } | null;
  credits: { id: string; note: string; created_at: string; amount_cny: string }[];
}

export interface PersonalAccountSnapshot {
  user: PersonalUser | null;
  origin: string;
  models: PersonalCatalogModel[];
  missing?: MissingAbilities;
  quota: PersonalQuota | null;
  /** Absent when signed out. */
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
  /** When off, no memory is read into runs. */
  enabled: boolean;
  /** The service may learn entries from conversations. */
  automatic: boolean;
  /** Every change is sent with the revision last seen. */
  revision: number;
  entries: PersonalMemoryEntry[];
}

/** One day of the local usage log. */
export interface PersonalUsageSnapshot {
  enabled: boolean;
  uploadEnabled: false;
  /** Days with records, newest first, as year-month-day. */
  dates: string[];
  date: string;
  bytes: number;
  count: number;
  workCount: number;
  runsStarted: number;
  runsFinished: number;
  unreadableLines: number;
  writeFailures: number;
  /** The day's last records, newest first. */
  events: { eventId: string; recordedAt: string; type: string; sessionId?: string; preview: string }[];
}

/** The account that offers the models, as the core knows it. */
export interface ModelAccount {
  /** The id of the signed-in user as text, as channels store it. */
  ownerId(): string | null;
  /** Issues a credential for the channel. Refuses one that doesn't belong to the signed-in user. */
  authorize(channelId: string, sessionId?: string, label?: string): Promise<string>;
  release(credential: string): Promise<void>;
  /** What its service can't do yet. */
  missingAbilities(): MissingAbilities;
  /** Brings the channels in line with the list of models. Absent for a cloud's list, which changes seldom. */
  readModels?(): Promise<void>;
}
