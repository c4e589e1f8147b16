// The DingTalk bots, in "dingtalk.json".
import type {
  DingTalkBotConfig,
  DingTalkSingleBotConfig,
  SaveDingTalkBotInput,
} from "@velmora/shared/types/chat-bridges.ts";
import { getDingTalkConfigPath } from "../storage/config-paths.ts";
import { BotStore, mergeAllowedSenders } from "./bot-store.ts";
import { createBridgeLog } from "./bridge-log.ts";
import { textOf } from "./chat-text.ts";
import { chooseBotId, migrateDingTalkBindingFile, resolveBotIds } from "./dingtalk-bot-identity.ts";
import { sealSecret, unsealSecret } from "./sealed-secret.ts";

const DEFAULT_NAME = "钉钉助手";
const log = createBridgeLog("钉钉配置");

export const dingTalkBots = new BotStore<DingTalkBotConfig>({
  path: getDingTalkConfigPath,
  log,
  migrateV1(stored) {
    const clientId = textOf(stored.clientId);
    if (!clientId) return undefined;
    return {
      id: chooseBotId(clientId, undefined, []),
      name: DEFAULT_NAME,
      enabled: stored.enabled === true,
      clientId,
      clientSecret: textOf(stored.clientSecret),
      defaultWorkspaceId: textOf(stored.defaultWorkspaceId) || undefined,
    };
  },
  upgrade: {
    isNeeded: (bots) => resolveBotIds(bots).some((id, index) => id !== bots[index]!.id),
    apply(bots) {
      const ids = resolveBotIds(bots);
      for (const [index, bot] of bots.entries()) {
        // If two bots had the same id, the file stays with the bot that keeps it.
        if (!ids.includes(bot.id)) migrateDingTalkBindingFile(bot.id, ids[index]!);
        bot.id = ids[index]!;
      }
      log.info("已稳定 Bot ID 并迁移绑定文件");
    },
  },
});

/** An empty secret keeps the stored one. A default that is missing is removed. */
export function saveDingTalkBotConfig(input: SaveDingTalkBotInput): DingTalkBotConfig {
  const clientId = input.clientId.trim();
  const saved = dingTalkBots.save(input.id, (stored, others) => ({
    id: chooseBotId(
      clientId,
      stored?.id,
      others.map(({ id }) => id),
    ),
    name: input.name,
    enabled: input.enabled,
    clientId,
    clientSecret: sealSecret(input.clientSecret) || (stored?.clientSecret ?? ""),
    defaultWorkspaceId: input.defaultWorkspaceId,
    defaultChannelId: input.defaultChannelId,
    defaultModelId: input.defaultModelId,
    allowedSenderIds: mergeAllowedSenders(input.allowedSenderIds, stored),
  }));
  if (input.id) migrateDingTalkBindingFile(input.id, saved.id);
  return saved;
}

export function getDecryptedBotClientSecret(botId: string): string {
  return unsealSecret(dingTalkBots.require(botId).clientSecret, "Client Secret", log);
}

export function isDingTalkBotRunnable({ enabled, clientId, clientSecret }: DingTalkBotConfig): boolean {
  return Boolean(enabled && clientId && clientSecret);
}

/** The first bot, for the form that knows only one. */
export function getDingTalkConfig(): DingTalkSingleBotConfig {
  return toForm(dingTalkBots.read().bots[0]);
}

export function saveDingTalkConfig({ enabled, clientId, clientSecret, defaultWorkspaceId }: DingTalkSingleBotConfig) {
  const { id, name = DEFAULT_NAME } = dingTalkBots.read().bots[0] ?? {};
  return toForm(saveDingTalkBotConfig({ id, name, enabled, clientId, clientSecret, defaultWorkspaceId }));
}

function toForm(bot: DingTalkBotConfig | undefined): DingTalkSingleBotConfig {
  const { enabled = false, clientId = "", clientSecret = "", defaultWorkspaceId } = bot ?? {};
  return { enabled, clientId, clientSecret, defaultWorkspaceId };
}
