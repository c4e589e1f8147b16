// The running Feishu bots. The rest of the core uses them through this class.
import { setTimeout } from "node:timers/promises";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type {
  BotConnectionTest,
  FeishuBotConfig,
  FeishuBridgeStatus,
  FeishuChatBinding,
  FeishuSingleBotConfig,
  SaveFeishuBotInput,
  UpdateFeishuBindingInput,
} from "@velmora/shared/types/chat-bridges.ts";
import { normalizeOpenId } from "@velmora/shared/utils/bot-rules.ts";
import { BotManager } from "../bridges/bot-manager.ts";
import { shortId } from "../bridges/bridge-log.ts";
import type { BridgeNeeds } from "../bridges/bridge-needs.ts";
import {
  feishuBots,
  getDecryptedBotAppSecret,
  isFeishuBotRunnable,
  saveFeishuBotConfig,
  saveFeishuConfig,
} from "../bridges/feishu-config.ts";
import { pause } from "../bridges/platform-requests.ts";
import { getSettings } from "../settings/settings-service.ts";
import { getFeishuBotBindingsPath } from "../storage/config-paths.ts";
import type { FeishuBridge } from "./feishu-bridge.ts";
import type { FeishuCard } from "./message-cards.ts";
import { isExternalSessionMirrorAllowed, mirrorLog, resolveSessionMirrorBot, saveMirrorUser } from "./mirror-rules.ts";

/** How long a run waits for its card. If it takes longer, the card catches up later. */
const MIRROR_CARD_WAIT_MS = 5000;
const CONNECTION_WAIT_MS = 60_000;
const CONNECTION_CHECK_MS = 500;

export class FeishuBridgeManager extends BotManager<FeishuBotConfig, FeishuBridgeStatus, FeishuBridge> {
  readonly #needs: BridgeNeeds;

  constructor(needs: BridgeNeeds) {
    super({
      name: "飞书",
      store: feishuBots,
      isRunnable: isFeishuBotRunnable,
      missingCredentials: "请先配置 App ID 和 App Secret",
      stoppedStatus: { status: "disconnected", activeBindings: 0 },
      bindingsPath: getFeishuBotBindingsPath,
      async loadBridge() {
        const { FeishuBridge } = await import("./feishu-bridge.ts");
        return (bot, replaced) => new FeishuBridge(bot, needs, replaced?.unstarted);
      },
    });
    this.#needs = needs;
  }

  /** Groups are created for the person who has created the bot by scanning. */
  saveBot(input: SaveFeishuBotInput): FeishuBotConfig {
    const saved = saveFeishuBotConfig(input);
    const operator = normalizeOpenId(input.operatorOpenId);
    if (operator) saveMirrorUser(saved.id, operator);
    this.applySaved(saved);
    return saved;
  }

  /** For requests that know only one bot. */
  async saveOnlyBot(form: FeishuSingleBotConfig): Promise<FeishuSingleBotConfig> {
    const saved = saveFeishuConfig(form);
    const [first] = feishuBots.read().bots;
    if (first && !form.enabled) this.stopBot(first.id);
    else if (first && form.appId && form.appSecret) await this.startBot(first.id);
    return saved;
  }

  /** If the secret is empty, the stored one is used, since pages never get it. */
  async testConnection(appId: string, secret: string): Promise<BotConnectionTest> {
    const { testFeishuConnection } = await import("./feishu-sdk.ts");
    const stored = feishuBots.read().bots.find((bot) => bot.appId === appId);
    return testFeishuConnection(() => ({
      appId,
      appSecret: secret || (stored ? getDecryptedBotAppSecret(stored.id) : ""),
    }));
  }

  // --- Chats ---

  /** The chats of the running bots, including archived ones. */
  listAllBindings(): FeishuChatBinding[] {
    return [...this.bridges.values()].flatMap(({ bindings }) => bindings.list());
  }

  updateBinding(input: UpdateFeishuBindingInput): FeishuChatBinding | null {
    return this.#findBridgeByChatId(input.chatId)?.bindings.update(input) ?? null;
  }

  removeBinding(chatId: string): boolean {
    return Boolean(this.#findBridgeByChatId(chatId)?.bindings.remove((binding) => binding.chatId === chatId));
  }

  /**
   * Waits if the bot is still connecting, for instance after the program's start. Fails if the chat can't be reached.
   */
  async sendCardToChat(botId: string, chatId: string, card: FeishuCard): Promise<void> {
    const isComing = () =>
      !this.#needs.lastWords.isClosing &&
      !this.bridges.get(botId)?.canSend &&
      feishuBots.read().bots.some((bot) => bot.id === botId && isFeishuBotRunnable(bot));
    for (let waited = 0; waited < CONNECTION_WAIT_MS && isComing(); waited += CONNECTION_CHECK_MS) {
      await setTimeout(CONNECTION_CHECK_MS);
    }
    const bridge = this.bridges.get(botId) ?? this.#findBridgeByChatId(chatId);
    if (!bridge) throw new Error(`飞书 Bot 未连接或未找到聊天绑定: bot=${botId}, chat=${chatId}`);
    if (!bridge.canSend) throw new Error(`飞书 Bot 未连接: bot=${botId}`);
    await bridge.sendCardToChat(chatId, card);
  }

  #findBridgeByChatId(chatId: string): FeishuBridge | undefined {
    return [...this.bridges.values()].find(({ bindings }) => bindings.get(chatId));
  }

  // --- The session mirror. None of these fails. ---

  async ensureSessionMirror(session: AgentSessionMeta): Promise<void> {
    const bot = findMirrorBot(session);
    if (!bot) return;
    const mirror = this.bridges.get(bot.id)?.mirror;
    if (mirror) await mirror.ensureGroup(session);
    else mirrorLog.warn(`Bot "${bot.name}" 未连接，跳过 session=${shortId(session.id)}`);
  }

  /** Call this after the session's earlier run has ended, so that its end isn't taken for the end of this one. */
  async startSessionMirrorRun(session: AgentSessionMeta): Promise<void> {
    const bridge = this.bridges.size > 0 ? this.bridges.get(findMirrorBot(session)?.id ?? "") : undefined;
    if (!bridge) return;
    const opened = new AbortController();
    Promise.resolve(bridge.mirror?.startRun(session))
      .catch((error) => mirrorLog.error("流式卡片初始化失败:", error))
      .finally(() => opened.abort());
    await pause(MIRROR_CARD_WAIT_MS, opened.signal);
  }

  stopSessionMirrorRun(sessionId: string): void {
    for (const bridge of this.bridges.values()) bridge.interruptOutput(sessionId);
  }

  renameSessionMirror({ id, title }: AgentSessionMeta): void {
    for (const { mirror } of this.bridges.values()) mirror?.followTitle(id, title);
  }
}

function findMirrorBot(session: AgentSessionMeta): FeishuBotConfig | undefined {
  return isExternalSessionMirrorAllowed(session)
    ? resolveSessionMirrorBot(getSettings().feishuSessionMirror)
    : undefined;
}
