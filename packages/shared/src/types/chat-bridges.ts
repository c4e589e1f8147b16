// The bots through which people reach the agent from Feishu, DingTalk and WeChat. Stored secrets are encrypted, even in
// what pages get. A form sends a new secret in plain text, or an empty text to keep the old one.

export type BridgeConnection = "disconnected" | "connecting" | "connected" | "error";

export interface BridgeStatus {
  status: BridgeConnection;
  connectedAt?: number;
  errorMessage?: string;
}

export interface BotIdentity {
  botId: string;
  botName: string;
}

export interface FeishuBridgeStatus extends BridgeStatus {
  activeBindings: number;
}

/** The status of the first bot. If there is no bot, this only contains the connection. */
export type FeishuBotStatus = FeishuBridgeStatus & Partial<BotIdentity>;
export type DingTalkBotStatus = BridgeStatus & Partial<BotIdentity>;

/** The status of each bot by its id, in the order of the configuration. */
export interface BotStatuses<Status> {
  bots: Record<string, Status & BotIdentity>;
}

export interface WeChatStatus {
  status: BridgeConnection | "waiting_scan" | "scanned";
  /** An image of the code for signing in, while the user has to scan it. */
  qrCodeData?: string;
  /** While the phone shows digits that have to be typed in: whether they are awaited, were wrong, or are being checked. */
  digits?: "wanted" | "wrong" | "checking";
  connectedAt?: number;
  errorMessage?: string;
}

export interface BotConnectionTest {
  success: boolean;
  /** Shown to the user. */
  message: string;
  /** Only present for Feishu. */
  botName?: string;
}

export interface BotDefaults {
  /** The workspace, the channel and the model of new chats. */
  defaultWorkspaceId?: string;
  defaultChannelId?: string;
  defaultModelId?: string;
}

export interface BotConfig extends BotDefaults {
  id: string;
  name: string;
  enabled: boolean;
  /**
   * The people who may use the bot, with the rights of its owner. For Feishu, these are open ids, and for DingTalk
   * sender ids. If absent or empty, nobody may.
   */
  allowedSenderIds?: string[];
}

export interface FeishuBotConfig extends BotConfig {
  appId: string;
  appSecret: string;
}

export interface DingTalkBotConfig extends BotConfig {
  clientId: string;
  clientSecret: string;
}

export interface MultiBotConfig<Bot> {
  version: number;
  bots: Bot[];
}

/** If the id is absent, a new bot is created. */
export type SaveFeishuBotInput = Omit<FeishuBotConfig, "id"> & {
  id?: string;
  /** The person who has registered the bot by scanning a code. */
  operatorOpenId?: string;
};
export type SaveDingTalkBotInput = Omit<DingTalkBotConfig, "id"> & { id?: string };

/** The settings of the first bot, for a form with a single bot. */
export type FeishuSingleBotConfig = Pick<FeishuBotConfig, "enabled" | "appId" | "appSecret" | "defaultWorkspaceId">;
export type DingTalkSingleBotConfig = Pick<
  DingTalkBotConfig,
  "enabled" | "clientId" | "clientSecret" | "defaultWorkspaceId"
>;

export interface WeChatCredentials {
  botToken: string;
  ilinkBotId: string;
  baseUrl: string;
  /** The only person whom the bot answers. */
  ilinkUserId: string;
}

export interface WeChatConfig {
  enabled: boolean;
  /** Null if no bot is signed in. */
  credentials: WeChatCredentials | null;
  defaultWorkspaceId?: string;
}

/** A chat and the session that answers it. */
export interface BridgeChatBinding {
  chatId: string;
  sessionId: string;
  /** Empty if the session has no workspace. */
  workspaceId: string;
  /** Empty if the default channel is used. */
  channelId: string;
  modelId?: string;
}

export interface FeishuChatBinding extends BridgeChatBinding {
  botId: string;
  userId: string;
  /** Whether this is a chat with the bot, or a group that shows the messages of a desktop session. */
  source: "feishu" | "session-mirror";
  chatType: string;
  groupName?: string;
  createdAt: number;
  lastUsedAt: number;
  archived?: boolean;
  archivedAt?: number;
}

export interface UpdateFeishuBindingInput {
  chatId: string;
  workspaceId?: string;
  sessionId?: string;
  archived?: boolean;
}

/** Tells the bots whether the user is at the computer. */
export interface FeishuPresenceReport {
  activeSessionId?: string | null;
  lastInteractionAt: number;
}

/**
 * An app that was just registered. Its secret stays in the core. A new bot gets it if it is saved with this id and
 * without a secret.
 */
export interface FeishuAppRegistration {
  appId: string;
  tenantBrand?: string;
  operatorOpenId?: string;
}

export interface FeishuRegistrationCode {
  url: string;
  /** An image of the code, or an empty text if it couldn't be drawn. */
  dataUrl: string;
  /** In seconds. */
  expireIn: number;
}

export interface FeishuRegistrationStatus {
  status: string;
  interval?: number;
}
