// The running DingTalk bots.
import { rmSync } from "node:fs";
import type {
  BotConnectionTest,
  BridgeStatus,
  DingTalkBotConfig,
  DingTalkSingleBotConfig,
  SaveDingTalkBotInput,
} from "@velmora/shared/types/chat-bridges.ts";
import { getDingTalkBotBindingsPath, getDingTalkBotUnsentPath } from "../storage/config-paths.ts";
import { BotManager } from "./bot-manager.ts";
import type { BridgeNeeds } from "./bridge-needs.ts";
import type { DingTalkBridge } from "./dingtalk-bridge.ts";
import {
  dingTalkBots,
  getDecryptedBotClientSecret,
  isDingTalkBotRunnable,
  saveDingTalkBotConfig,
  saveDingTalkConfig,
} from "./dingtalk-config.ts";

export class DingTalkBridgeManager extends BotManager<DingTalkBotConfig, BridgeStatus, DingTalkBridge> {
  constructor(needs: BridgeNeeds) {
    super({
      name: "钉钉",
      store: dingTalkBots,
      isRunnable: isDingTalkBotRunnable,
      missingCredentials: "请先配置 Client ID 和 Client Secret",
      stoppedStatus: { status: "disconnected" },
      bindingsPath: getDingTalkBotBindingsPath,
      async loadBridge() {
        const { DingTalkBridge } = await import("./dingtalk-bridge.ts");
        return (bot) => new DingTalkBridge(bot, needs);
      },
    });
  }

  saveBot(input: SaveDingTalkBotInput): DingTalkBotConfig {
    const saved = saveDingTalkBotConfig(input);
    if (input.id && input.id !== saved.id) this.stopBot(input.id);
    this.applySaved(saved);
    this.followChangedIds();
    return saved;
  }

  /** For requests that know only one bot. */
  saveOnlyBot(form: DingTalkSingleBotConfig): DingTalkSingleBotConfig {
    const saved = saveDingTalkConfig(form);
    this.followChangedIds();
    return saved;
  }

  override removeBot(botId: string): boolean {
    const wasRemoved = super.removeBot(botId);
    if (wasRemoved) rmSync(getDingTalkBotUnsentPath(botId), { force: true });
    this.followChangedIds();
    return wasRemoved;
  }

  /**
   * Restarts bots whose id has changed, which happens when another bot no longer uses it. Under the old id, no page
   * could stop them.
   */
  followChangedIds(): void {
    const { bots } = dingTalkBots.read();
    for (const [botId, { clientId }] of [...this.bridges]) {
      if (bots.some((bot) => bot.id === botId && bot.clientId === clientId)) continue;
      this.stopBot(botId);
      const renamed = bots.find((bot) => bot.clientId === clientId && !this.bridges.has(bot.id));
      if (renamed) this.applySaved(renamed);
    }
  }

  /** If the secret is empty, the stored one is used, since pages never get it. */
  async testConnection(clientId: string, secret: string): Promise<BotConnectionTest> {
    const { testDingTalkConnection } = await import("./dingtalk-bridge.ts");
    const stored = dingTalkBots.read().bots.find((bot) => bot.clientId === clientId);
    return testDingTalkConnection(() => ({
      clientId,
      clientSecret: secret || (stored ? getDecryptedBotClientSecret(stored.id) : ""),
    }));
  }
}
