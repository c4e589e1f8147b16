// The DingTalk bots.
import type {
  BotConnectionTest,
  BotStatuses,
  BridgeStatus,
  DingTalkBotConfig,
  DingTalkBotStatus,
  DingTalkSingleBotConfig,
  MultiBotConfig,
  SaveDingTalkBotInput,
} from "../types/chat-bridges.ts";
import type { Nothing } from "./nothing.ts";

export const DINGTALK_IPC_CHANNELS = {
  GET_CONFIG: "dingtalk:get-config",
  SAVE_CONFIG: "dingtalk:save-config",
  GET_DECRYPTED_SECRET: "dingtalk:get-decrypted-secret",
  TEST_CONNECTION: "dingtalk:test-connection",
  START_BRIDGE: "dingtalk:start-bridge",
  STOP_BRIDGE: "dingtalk:stop-bridge",
  GET_STATUS: "dingtalk:get-status",
  GET_MULTI_CONFIG: "dingtalk:get-multi-config",
  SAVE_BOT_CONFIG: "dingtalk:save-bot-config",
  REMOVE_BOT: "dingtalk:remove-bot",
  GET_BOT_DECRYPTED_SECRET: "dingtalk:get-bot-decrypted-secret",
  START_BOT: "dingtalk:start-bot",
  STOP_BOT: "dingtalk:stop-bot",
  GET_MULTI_STATUS: "dingtalk:get-multi-status",
  STATUS_CHANGED: "dingtalk:status-changed",
} as const;

export interface DingTalkRequests {
  "dingtalk:get-config": { args: []; reply: DingTalkSingleBotConfig };
  "dingtalk:save-config": { args: [input: DingTalkSingleBotConfig]; reply: DingTalkSingleBotConfig };
  /** Whether the first bot has a secret. The secret itself never leaves the core. */
  "dingtalk:get-decrypted-secret": { args: []; reply: boolean };
  "dingtalk:test-connection": { args: [clientId: string, clientSecret: string]; reply: BotConnectionTest };
  "dingtalk:start-bridge": { args: []; reply: Nothing };
  "dingtalk:stop-bridge": { args: []; reply: Nothing };
  "dingtalk:get-status": { args: []; reply: DingTalkBotStatus };
  "dingtalk:get-multi-config": { args: []; reply: MultiBotConfig<DingTalkBotConfig> };
  /** The id follows from the client id, so the saved bot's may differ from the given one. */
  "dingtalk:save-bot-config": { args: [input: SaveDingTalkBotInput]; reply: DingTalkBotConfig };
  "dingtalk:remove-bot": { args: [botId: string]; reply: boolean };
  /** Whether the bot has a secret. */
  "dingtalk:get-bot-decrypted-secret": { args: [botId: string]; reply: boolean };
  "dingtalk:start-bot": { args: [botId: string]; reply: Nothing };
  "dingtalk:stop-bot": { args: [botId: string]; reply: Nothing };
  "dingtalk:get-multi-status": { args: []; reply: BotStatuses<BridgeStatus> };
}

export interface DingTalkEvents {
  /** To every window. */
  "dingtalk:status-changed": [status: DingTalkBotStatus];
}
