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
import { type ByChannel, request } from "./request.ts";

export const DINGTALK_REQUESTS = {
  getDingTalkConfig: request("dingtalk:get-config").as<() => DingTalkSingleBotConfig>(0),
  saveDingTalkConfig:
    request("dingtalk:save-config").as<(input: DingTalkSingleBotConfig) => DingTalkSingleBotConfig>(1),
  /** Whether the first bot has a secret. The secret itself never leaves the core. */
  getDecryptedDingTalkSecret: request("dingtalk:get-decrypted-secret").as<() => boolean>(0),
  testDingTalkConnection:
    request("dingtalk:test-connection").as<(clientId: string, clientSecret: string) => BotConnectionTest>(2),
  startDingTalkBridge: request("dingtalk:start-bridge").as<() => Nothing>(0),
  stopDingTalkBridge: request("dingtalk:stop-bridge").as<() => Nothing>(0),
  getDingTalkStatus: request("dingtalk:get-status").as<() => DingTalkBotStatus>(0),
  getDingTalkMultiConfig: request("dingtalk:get-multi-config").as<() => MultiBotConfig<DingTalkBotConfig>>(0),
  /** The id depends on the client id, so the saved bot may have another one than the given bot. */
  saveDingTalkBotConfig: request("dingtalk:save-bot-config").as<(input: SaveDingTalkBotInput) => DingTalkBotConfig>(1),
  removeDingTalkBot: request("dingtalk:remove-bot").as<(botId: string) => boolean>(1),
  /** Whether the bot has a secret. */
  getDecryptedDingTalkBotSecret: request("dingtalk:get-bot-decrypted-secret").as<(botId: string) => boolean>(1),
  startDingTalkBot: request("dingtalk:start-bot").as<(botId: string) => Nothing>(1),
  stopDingTalkBot: request("dingtalk:stop-bot").as<(botId: string) => Nothing>(1),
  getDingTalkMultiStatus: request("dingtalk:get-multi-status").as<() => BotStatuses<BridgeStatus>>(0),
};

export type DingTalkRequests = ByChannel<typeof DINGTALK_REQUESTS>;

export interface DingTalkEvents {
  /** Sent to all windows. */
  "dingtalk:status-changed": [status: DingTalkBotStatus];
}
