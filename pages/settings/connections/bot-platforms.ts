// A common interface for Feishu and DingTalk, so that both can use the same components.
import type {
  BotConfig,
  BotConnectionTest,
  DingTalkBotConfig,
  FeishuBotConfig,
} from "@velmora/shared/types/chat-bridges.ts";
import { useCallback, useEffect, useState } from "react";
import { toast } from "sonner";

export interface Bot extends BotConfig {
  /** The App ID or Client ID. */
  credentialId: string;
  hasSecret: boolean;
}

/** Without an id, a new bot is created. If the secret is empty, the stored one is kept. */
export type BotInput = Omit<BotConfig, "id"> & {
  id?: string;
  credentialId: string;
  secret: string;
  operatorOpenId?: string;
};

export interface BotPlatform {
  /** The name of new bots, to which a number is added. */
  botName: string;
  idField: { label: string; placeholder: string };
  secretField: { label: string; placeholder: string };
  /** The end of the question before a bot is deleted, after its name. */
  removalEffect: string;
  list(): Promise<Bot[]>;
  /** Returns the first bot. Uses the request that only supports a single bot. */
  getFirst(): Promise<Pick<Bot, "enabled" | "credentialId" | "hasSecret">>;
  save(input: BotInput): Promise<Bot>;
  test(credentialId: string, secret: string): Promise<BotConnectionTest>;
  remove(botId: string): Promise<unknown>;
}

function fromFeishu<Config extends Pick<FeishuBotConfig, "appId" | "appSecret">>({
  appId,
  appSecret,
  ...rest
}: Config) {
  return { ...rest, credentialId: appId, hasSecret: Boolean(appSecret) };
}

function fromDingTalk<Config extends Pick<DingTalkBotConfig, "clientId" | "clientSecret">>(config: Config) {
  const { clientId, clientSecret, ...rest } = config;
  return { ...rest, credentialId: clientId, hasSecret: Boolean(clientSecret) };
}

export const FEISHU_PLATFORM: BotPlatform = {
  botName: "飞书工作伙伴",
  idField: { label: "App ID", placeholder: "cli_xxxxxxxxxx" },
  secretField: { label: "App Secret", placeholder: "粘贴 App Secret 到这里" },
  removalEffect: "后会断开消息连接，并取消其全部消息关联；移除后不能撤销。",
  list: async () => (await pageBridge.getFeishuMultiConfig()).bots.map(fromFeishu),
  getFirst: async () => fromFeishu(await pageBridge.getFeishuConfig()),
  save: async ({ credentialId, secret, ...rest }) =>
    fromFeishu(await pageBridge.saveFeishuBotConfig({ ...rest, appId: credentialId, appSecret: secret })),
  test: (appId, secret) => pageBridge.testFeishuConnection(appId, secret),
  remove: (botId) => pageBridge.removeFeishuBot(botId),
};

export const DINGTALK_PLATFORM: BotPlatform = {
  botName: "钉钉工作伙伴",
  idField: { label: "Client ID (AppKey)", placeholder: "dingxxxxxxxx" },
  secretField: { label: "Client Secret (AppSecret)", placeholder: "粘贴 Client Secret 到这里" },
  removalEffect: "后会断开这项消息连接；移除后不能撤销。",
  list: async () => (await pageBridge.getDingTalkMultiConfig()).bots.map(fromDingTalk),
  getFirst: async () => fromDingTalk(await pageBridge.getDingTalkConfig()),
  save: async ({ credentialId, secret, ...rest }) =>
    fromDingTalk(await pageBridge.saveDingTalkBotConfig({ ...rest, clientId: credentialId, clientSecret: secret })),
  test: (clientId, secret) => pageBridge.testDingTalkConnection(clientId, secret),
  remove: (botId) => pageBridge.removeDingTalkBot(botId),
};

/** For example "消息伙伴「小飞」已保存". */
export function aboutBot(name: string, news: string): string {
  return `消息伙伴「${name}」${news}`;
}

export const START_FAILED = "连接没能启动，请检查填写的信息";

/** Returns the bots of a platform, or undefined until they are loaded. */
export function useBots(platform: BotPlatform) {
  const [bots, setBots] = useState<Bot[]>();
  const reload = useCallback(() => loadBots(platform).then(setBots), [platform]);
  useEffect(() => {
    void reload();
    // The workspace of a bot can also be changed from its chat.
    return pageBridge.onBotsChanged(reload);
  }, [reload]);

  async function add(fields: Pick<BotInput, "enabled" | "credentialId" | "secret" | "operatorOpenId">): Promise<Bot> {
    return platform.save({ ...fields, name: `${platform.botName}${(bots?.length ?? 0) + 1}` });
  }
  const addBlank = () =>
    add({ enabled: false, credentialId: "", secret: "" }).catch(() => toast.error("消息连接没能准备好"));
  return { bots, reload, add, addBlank };
}

async function loadBots(platform: BotPlatform): Promise<Bot[]> {
  try {
    return await platform.list();
  } catch {
    const first = await platform.getFirst().catch(() => undefined);
    return first?.credentialId ? [{ ...first, id: "legacy", name: platform.botName }] : [];
  }
}
