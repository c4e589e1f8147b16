// The WeChat bot.
import type { WeChatConfig, WeChatStatus } from "../types/chat-bridges.ts";
import type { Nothing } from "./nothing.ts";
import { type ByChannel, request } from "./request.ts";

export const WECHAT_REQUESTS = {
  getWeChatConfig: request("wechat:get-config").as<() => WeChatConfig>(0),
  /** Answered when the user has scanned the code. */
  startWeChatLogin: request("wechat:start-login").as<() => Nothing>(0),
  /** Answers the login with the digits that the phone shows. */
  typeWeChatDigits: request("wechat:type-digits").as<(digits: string) => Nothing>(1),
  logoutWeChat: request("wechat:logout").as<() => Nothing>(0),
  startWeChatBridge: request("wechat:start-bridge").as<() => Nothing>(0),
  stopWeChatBridge: request("wechat:stop-bridge").as<() => Nothing>(0),
  getWeChatStatus: request("wechat:get-status").as<() => WeChatStatus>(0),
};

export type WeChatRequests = ByChannel<typeof WECHAT_REQUESTS>;

export interface WeChatEvents {
  /** Sent to all windows. */
  "wechat:status-changed": [status: WeChatStatus];
}
