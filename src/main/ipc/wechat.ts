// Requests of the WeChat connection page.
import type { WeChatRequests } from "@velmora/shared/channels/wechat.ts";
import { getWeChatConfig } from "../lib/bridges/wechat-config.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

export function weChatHandlers({ services }: IpcContext): Handlers<keyof WeChatRequests> {
  const { wechat } = services.bots;
  return {
    "wechat:get-config": () => getWeChatConfig(),
    "wechat:start-login": () => wechat.startLogin(),
    "wechat:type-digits": (_from, digits) => wechat.typeDigits(digits),
    "wechat:logout": () => wechat.logout(),
    "wechat:start-bridge": () => wechat.start(),
    "wechat:stop-bridge": () => wechat.stop(),
    "wechat:get-status": () => wechat.getStatus(),
  };
}
