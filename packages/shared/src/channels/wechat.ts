// The WeChat bot.
import type { WeChatConfig, WeChatStatus } from "../types/chat-bridges.ts";
import type { Nothing } from "./nothing.ts";

export const WECHAT_IPC_CHANNELS = {
  GET_CONFIG: "wechat:get-config",
  START_LOGIN: "wechat:start-login",
  LOGOUT: "wechat:logout",
  START_BRIDGE: "wechat:start-bridge",
  STOP_BRIDGE: "wechat:stop-bridge",
  GET_STATUS: "wechat:get-status",
  STATUS_CHANGED: "wechat:status-changed",
} as const;

export interface WeChatRequests {
  "wechat:get-config": { args: []; reply: WeChatConfig };
  /** Stays open until the user has scanned the code. */
  "wechat:start-login": { args: []; reply: Nothing };
  "wechat:logout": { args: []; reply: Nothing };
  "wechat:start-bridge": { args: []; reply: Nothing };
  "wechat:stop-bridge": { args: []; reply: Nothing };
  "wechat:get-status": { args: []; reply: WeChatStatus };
}

export interface WeChatEvents {
  /** To every window. */
  "wechat:status-changed": [status: WeChatStatus];
}
