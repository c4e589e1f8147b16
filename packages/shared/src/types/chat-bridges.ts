// The bots through which people reach the agent from Feishu, DingTalk and WeChat. A stored secret is sealed, also in what
// pages get; a form sends a new one in plain text, or an empty text to keep it.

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

/** The first configured bot's; without a bot only the connection. */
export type FeishuBotStatus = FeishuBridgeStatus & Partial<BotIdentity>;
export type DingTalkBotStatus = BridgeStatus & Partial<BotIdentity>;

/** By bot id, in the order of the configuration. */
export interface BotStatuses<Status> {
  bots: Record<string, Status & BotIdentity>;
}

export interface WeChatStatus {
  status: BridgeConnection | "waiting_scan" | "scanned";
  /** The sign-in code as an image, while a scan is awaited. */
  qrCodeData?: string;
  connectedAt?: number;
  errorMessage?: string;
}

export interface BotConnectionTest {
  success: boolean;
  /** Shown to the user. */
  message: string;
  /** Only from Feishu. */
  botName?: string;
}

export interface BotDefaults {
  /** Workspace, channel and model of new chats. */
  defaultWorkspaceId?: string;
  defaultChannelId?: string;
  defaultModelId?: string;
}

export interface BotConfig extends BotDefaults {
  id: string;
  name: string;
  enabled: boolean;
  /** Who may use the bot, with the owner's rights: Feishu's open ids, DingTalk's sender ids. Absent or empty: nobody. */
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

/** Without an id a new bot is made. */
export type SaveFeishuBotInput = Omit<FeishuBotConfig, "id"> & {
  id?: string;
  /** The person who registered the bot by scanning a code. */
  operatorOpenId?: string;
};
export type SaveDingTalkBotInput = Omit<DingTalkBotConfig, "id"> & { id?: string };

/** The first bot, as one form. */
export type FeishuSingleBotConfig = Pick<FeishuBotConfig, "enabled" | "appId" | "appSecret" | "defaultWorkspaceId">;
export type DingTalkSingleBotConfig = Pick<
  DingTalkBotConfig,
  "enabled" | "clientId" | "clientSecret" | "defaultWorkspaceId"
>;

export interface WeChatCredentials {
  botToken: string;
  ilinkBotId: string;
  baseUrl: string;
  /** The one person whom the bot answers. */
  ilinkUserId: string;
}

export interface WeChatConfig {
  enabled: boolean;
  /** Null when no bot is signed in. */
  credentials: WeChatCredentials | null;
  defaultWorkspaceId?: string;
}

/** A chat and the session that answers it. */
export interface BridgeChatBinding {
  chatId: string;
  sessionId: string;
  /** Empty when the session has none. */
  workspaceId: string;
  /** Empty for the default channel. */
  channelId: string;
  modelId?: string;
}

export interface FeishuChatBinding extends BridgeChatBinding {
  botId: string;
  userId: string;
  /** A chat with the bot, or a group that mirrors a desktop session. */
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

/** Tells the bots whether the user sits at the desktop. */
export interface FeishuPresenceReport {
  activeSessionId?: string | null;
  lastInteractionAt: number;
}

/** The app's secret stays in the core: a new bot that is saved with this id and a blank secret gets it. */
export interface FeishuAppRegistration {
  appId: string;
  tenantBrand?: string;
  operatorOpenId?: string;
}

export interface FeishuRegistrationCode {
  url: string;
  /** The code as an image; empty when it could not be drawn. */
  dataUrl: string;
  /** Seconds. */
  expireIn: number;
}

export interface FeishuRegistrationStatus {
  status: string;
  interval?: number;
}
