// The Feishu bots.
import type {
  BotConnectionTest,
  BotStatuses,
  FeishuAppRegistration,
  FeishuBotConfig,
  FeishuBotStatus,
  FeishuBridgeStatus,
  FeishuChatBinding,
  FeishuPresenceReport,
  FeishuRegistrationCode,
  FeishuRegistrationStatus,
  FeishuSingleBotConfig,
  MultiBotConfig,
  SaveFeishuBotInput,
  UpdateFeishuBindingInput,
} from "../types/chat-bridges.ts";
import type { Nothing } from "./nothing.ts";

export const FEISHU_IPC_CHANNELS = {
  GET_CONFIG: "feishu:get-config",
  SAVE_CONFIG: "feishu:save-config",
  GET_DECRYPTED_SECRET: "feishu:get-decrypted-secret",
  TEST_CONNECTION: "feishu:test-connection",
  START_BRIDGE: "feishu:start-bridge",
  STOP_BRIDGE: "feishu:stop-bridge",
  GET_STATUS: "feishu:get-status",
  LIST_BINDINGS: "feishu:list-bindings",
  UPDATE_BINDING: "feishu:update-binding",
  REMOVE_BINDING: "feishu:remove-binding",
  REPORT_PRESENCE: "feishu:report-presence",
  GET_MULTI_CONFIG: "feishu:get-multi-config",
  SAVE_BOT_CONFIG: "feishu:save-bot-config",
  REMOVE_BOT: "feishu:remove-bot",
  GET_BOT_DECRYPTED_SECRET: "feishu:get-bot-decrypted-secret",
  START_BOT: "feishu:start-bot",
  STOP_BOT: "feishu:stop-bot",
  GET_MULTI_STATUS: "feishu:get-multi-status",
  REGISTER_APP_START: "feishu:register-app-start",
  REGISTER_APP_CANCEL: "feishu:register-app-cancel",

  // Events
  STATUS_CHANGED: "feishu:status-changed",
  REGISTER_APP_QRCODE: "feishu:register-app-qrcode",
  REGISTER_APP_STATUS: "feishu:register-app-status",
} as const;

export interface FeishuRequests {
  "feishu:get-config": { args: []; reply: FeishuSingleBotConfig };
  "feishu:save-config": { args: [input: FeishuSingleBotConfig]; reply: FeishuSingleBotConfig };
  /** Whether the first bot has a secret. The secret itself never leaves the core. */
  "feishu:get-decrypted-secret": { args: []; reply: boolean };
  "feishu:test-connection": { args: [appId: string, appSecret: string]; reply: BotConnectionTest };
  "feishu:start-bridge": { args: []; reply: Nothing };
  "feishu:stop-bridge": { args: []; reply: Nothing };
  "feishu:get-status": { args: []; reply: FeishuBotStatus };
  "feishu:list-bindings": { args: []; reply: FeishuChatBinding[] };
  /** Null when no running bot serves the chat. */
  "feishu:update-binding": { args: [input: UpdateFeishuBindingInput]; reply: FeishuChatBinding | null };
  "feishu:remove-binding": { args: [chatId: string]; reply: boolean };
  "feishu:report-presence": { args: [report: FeishuPresenceReport]; reply: Nothing };
  "feishu:get-multi-config": { args: []; reply: MultiBotConfig<FeishuBotConfig> };
  "feishu:save-bot-config": { args: [input: SaveFeishuBotInput]; reply: FeishuBotConfig };
  "feishu:remove-bot": { args: [botId: string]; reply: boolean };
  /** Whether the bot has a secret. */
  "feishu:get-bot-decrypted-secret": { args: [botId: string]; reply: boolean };
  "feishu:start-bot": { args: [botId: string]; reply: Nothing };
  "feishu:stop-bot": { args: [botId: string]; reply: Nothing };
  "feishu:get-multi-status": { args: []; reply: BotStatuses<FeishuBridgeStatus> };
  /** Stays open until the user has scanned the code; a new one ends the one before. */
  "feishu:register-app-start": { args: []; reply: FeishuAppRegistration };
  "feishu:register-app-cancel": { args: []; reply: Nothing };
}

export interface FeishuEvents {
  /** To every window. */
  "feishu:status-changed": [status: FeishuBotStatus];
  // To the page that began the registration
  "feishu:register-app-qrcode": [code: FeishuRegistrationCode];
  "feishu:register-app-status": [status: FeishuRegistrationStatus];
}
