// The proxy for requests to models and services.
import type { ProxySettings, SystemProxyDetection } from "../types/model-channel.ts";
import type { Nothing } from "./nothing.ts";

export const PROXY_IPC_CHANNELS = {
  GET_SETTINGS: "proxy:get-settings",
  UPDATE_SETTINGS: "proxy:update-settings",
  DETECT_SYSTEM: "proxy:detect-system",
} as const;

export interface ProxyRequests {
  "proxy:get-settings": { args: []; reply: ProxySettings };
  "proxy:update-settings": { args: [config: ProxySettings]; reply: Nothing };
  "proxy:detect-system": { args: []; reply: SystemProxyDetection };
}
