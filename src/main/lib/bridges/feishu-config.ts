// The Feishu bots, in "feishu.json".
import { randomUUID } from "node:crypto";
import type { FeishuBotConfig, FeishuSingleBotConfig, SaveFeishuBotInput } from "@velmora/shared/types/chat-bridges.ts";
import { normalizeOpenId } from "@velmora/shared/utils/bot-rules.ts";
import { getFeishuConfigPath } from "../storage/config-paths.ts";
import { BotStore, mergeAllowedSenders } from "./bot-store.ts";
import { createBridgeLog } from "./bridge-log.ts";
import { textOf } from "./chat-text.ts";
import { sealSecret, unsealSecret } from "./sealed-secret.ts";

const DEFAULT_NAME = "飞书助手";
const log = createBridgeLog("飞书配置");

export const feishuBots = new BotStore<FeishuBotConfig>({
  path: getFeishuConfigPath,
  log,
  migrateV1({ enabled, appId, appSecret, defaultWorkspaceId }) {
    if (!textOf(appId)) return undefined;
    return {
      id: randomUUID(),
      name: DEFAULT_NAME,
      enabled: enabled === true,
      appId: textOf(appId),
      appSecret: textOf(appSecret),
      defaultWorkspaceId: textOf(defaultWorkspaceId) || undefined,
    };
  },
});

/**
 * An empty secret keeps the stored one, and so does a missing default. The person who has created the bot by scanning
 * is allowed to use it.
 */
export function saveFeishuBotConfig(input: SaveFeishuBotInput): FeishuBotConfig {
  return feishuBots.save(input.id, (stored) => ({
    id: stored?.id ?? randomUUID(),
    name: input.name,
    enabled: input.enabled,
    appId: input.appId.trim(),
    appSecret: sealSecret(input.appSecret) || (stored?.appSecret ?? ""),
    defaultWorkspaceId: input.defaultWorkspaceId ?? stored?.defaultWorkspaceId,
    defaultChannelId: input.defaultChannelId ?? stored?.defaultChannelId,
    defaultModelId: input.defaultModelId ?? stored?.defaultModelId,
    allowedSenderIds: mergeAllowedSenders(input.allowedSenderIds, stored, normalizeOpenId(input.operatorOpenId)),
  }));
}

export function getDecryptedBotAppSecret(botId: string): string {
  return unsealSecret(feishuBots.require(botId).appSecret, "App Secret", log);
}

export function isFeishuBotRunnable({ enabled, appId, appSecret }: FeishuBotConfig): boolean {
  return Boolean(enabled && appId && appSecret);
}

/** The first bot, for the form that knows only one. */
export function getFeishuConfig(): FeishuSingleBotConfig {
  return toForm(feishuBots.read().bots[0]);
}

export function saveFeishuConfig({ enabled, appId, appSecret, defaultWorkspaceId }: FeishuSingleBotConfig) {
  const { id, name = DEFAULT_NAME } = feishuBots.read().bots[0] ?? {};
  return toForm(saveFeishuBotConfig({ id, name, enabled, appId, appSecret, defaultWorkspaceId }));
}

export function updateFeishuConfigPartial(
  changes: Partial<Pick<FeishuBotConfig, "enabled" | "defaultWorkspaceId">>,
): FeishuSingleBotConfig {
  const [first] = feishuBots.read().bots;
  if (!first) return toForm(undefined);
  const { enabled = first.enabled, defaultWorkspaceId } = changes;
  return toForm(saveFeishuBotConfig({ ...first, appSecret: "", enabled, defaultWorkspaceId }));
}

function toForm(bot: FeishuBotConfig | undefined): FeishuSingleBotConfig {
  const { enabled = false, appId = "", appSecret = "", defaultWorkspaceId } = bot ?? {};
  return { enabled, appId, appSecret, defaultWorkspaceId };
}
