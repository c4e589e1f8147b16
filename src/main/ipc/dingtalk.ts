// Requests of the page for DingTalk. Stored secrets never leave the core: pages only learn whether there is one.
import type { DingTalkRequests } from "@velmora/shared/channels/dingtalk.ts";
import { dingTalkBots, getDingTalkConfig } from "../lib/bridges/dingtalk-config.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

export function dingTalkHandlers({ services }: IpcContext): Handlers<keyof DingTalkRequests> {
  const { dingtalk } = services.bots;
  return {
    "dingtalk:get-config": () => getDingTalkConfig(),
    "dingtalk:get-decrypted-secret": () => Boolean(getDingTalkConfig().clientSecret),
    "dingtalk:save-config": (_from, form) => dingtalk.saveOnlyBot(form),
    "dingtalk:test-connection": (_from, clientId, clientSecret) => dingtalk.testConnection(clientId, clientSecret),
    "dingtalk:start-bridge": () => dingtalk.startAll(),
    "dingtalk:stop-bridge": () => dingtalk.stopAll(),
    "dingtalk:get-status": () => dingtalk.getFirstState(),

    "dingtalk:get-multi-config": () => dingTalkBots.read(),
    "dingtalk:save-bot-config": (_from, input) => dingtalk.saveBot(input),
    "dingtalk:remove-bot": (_from, botId) => dingtalk.removeBot(botId),
    "dingtalk:get-bot-decrypted-secret": (_from, botId) => Boolean(dingTalkBots.require(botId).clientSecret),
    "dingtalk:start-bot": (_from, botId) => dingtalk.startBot(botId),
    "dingtalk:stop-bot": (_from, botId) => dingtalk.stopBot(botId),
    "dingtalk:get-multi-status": () => dingtalk.getStates(),
  };
}
