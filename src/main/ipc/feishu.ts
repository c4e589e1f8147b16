// Requests of the page for Feishu. Stored secrets never leave the core: pages only learn whether there is one.
import type { FeishuRequests } from "@velmora/shared/channels/feishu.ts";
import { feishuBots, getFeishuConfig } from "../lib/bridges/feishu-config.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

export function feishuHandlers({ services }: IpcContext): Handlers<keyof FeishuRequests> {
  const { feishu, feishuRegistration, presence } = services.bots;
  return {
    "feishu:get-config": () => getFeishuConfig(),
    "feishu:get-decrypted-secret": () => Boolean(getFeishuConfig().appSecret),
    "feishu:save-config": (_from, form) => feishu.saveOnlyBot(form),
    "feishu:start-bridge": () => feishu.startAll(),
    "feishu:stop-bridge": () => feishu.stopAll(),
    "feishu:get-status": () => feishu.getFirstState(),

    "feishu:get-multi-config": () => feishuBots.read(),
    "feishu:save-bot-config": (_from, input) => feishu.saveBot(feishuRegistration.withSecret(input)),
    "feishu:remove-bot": (_from, botId) => feishu.removeBot(botId),
    "feishu:get-bot-decrypted-secret": (_from, botId) => Boolean(feishuBots.require(botId).appSecret),
    "feishu:start-bot": (_from, botId) => feishu.startBot(botId),
    "feishu:stop-bot": (_from, botId) => feishu.stopBot(botId),
    "feishu:get-multi-status": () => feishu.getStates(),
    "feishu:test-connection": (_from, appId, appSecret) => feishu.testConnection(appId, appSecret),

    "feishu:list-bindings": () => feishu.listAllBindings(),
    "feishu:update-binding": (_from, input) => feishu.updateBinding(input),
    "feishu:remove-binding": (_from, chatId) => feishu.removeBinding(chatId),
    "feishu:report-presence": (_from, report) => presence.updatePresence(report),
    "feishu:register-app-start": ({ page }) => feishuRegistration.start(page),
    "feishu:register-app-cancel": () => feishuRegistration.cancel(),
  };
}
