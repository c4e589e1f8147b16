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
import { type ByChannel, request } from "./request.ts";

export const FEISHU_REQUESTS = {
  getFeishuConfig: request("feishu:get-config").as<() => FeishuSingleBotConfig>(0),
  saveFeishuConfig: request("feishu:save-config").as<(input: FeishuSingleBotConfig) => FeishuSingleBotConfig>(1),
  /** Whether the first bot has a secret. The secret itself never leaves the core. */
  getDecryptedFeishuSecret: request("feishu:get-decrypted-secret").as<() => boolean>(0),
  testFeishuConnection:
    request("feishu:test-connection").as<(appId: string, appSecret: string) => BotConnectionTest>(2),
  startFeishuBridge: request("feishu:start-bridge").as<() => Nothing>(0),
  stopFeishuBridge: request("feishu:stop-bridge").as<() => Nothing>(0),
  getFeishuStatus: request("feishu:get-status").as<() => FeishuBotStatus>(0),
  listFeishuBindings: request("feishu:list-bindings").as<() => FeishuChatBinding[]>(0),
  /** Returns null if no running bot is responsible for the chat. */
  updateFeishuBinding:
    request("feishu:update-binding").as<(input: UpdateFeishuBindingInput) => FeishuChatBinding | null>(1),
  removeFeishuBinding: request("feishu:remove-binding").as<(chatId: string) => boolean>(1),
  /** Reports whether the user is at the computer. */
  reportFeishuPresence: request("feishu:report-presence").as<(report: FeishuPresenceReport) => Nothing>(1),
  getFeishuMultiConfig: request("feishu:get-multi-config").as<() => MultiBotConfig<FeishuBotConfig>>(0),
  saveFeishuBotConfig: request("feishu:save-bot-config").as<(input: SaveFeishuBotInput) => FeishuBotConfig>(1),
  removeFeishuBot: request("feishu:remove-bot").as<(botId: string) => boolean>(1),
  /** Whether the bot has a secret. */
  getDecryptedFeishuBotSecret: request("feishu:get-bot-decrypted-secret").as<(botId: string) => boolean>(1),
  startFeishuBot: request("feishu:start-bot").as<(botId: string) => Nothing>(1),
  stopFeishuBot: request("feishu:stop-bot").as<(botId: string) => Nothing>(1),
  getFeishuMultiStatus: request("feishu:get-multi-status").as<() => BotStatuses<FeishuBridgeStatus>>(0),
  /** Answered when the user has scanned the code. This saves nothing yet. A new registration ends the one before. */
  registerFeishuApp: request("feishu:register-app-start").as<() => FeishuAppRegistration>(0),
  cancelFeishuRegistration: request("feishu:register-app-cancel").as<() => Nothing>(0),
};

export type FeishuRequests = ByChannel<typeof FEISHU_REQUESTS>;

export interface FeishuEvents {
  /** Sent to all windows. */
  "feishu:status-changed": [status: FeishuBotStatus];
  /** A bot of any platform has changed, or the session, workspace or model of one of its chats. */
  "bots:changed": [];
  // Sent to the page that has begun the registration
  "feishu:register-app-qrcode": [code: FeishuRegistrationCode];
  "feishu:register-app-status": [status: FeishuRegistrationStatus];
}
