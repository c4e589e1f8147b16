// Creates, starts and stops the bots of all platforms. Creating them loads none of their SDKs.
import type { Power } from "../../host/host.ts";
import type { Bots } from "../ipc/handlers.ts";
import type { BridgeNeeds } from "../lib/bridges/bridge-needs.ts";
import { BridgeRegistry } from "../lib/bridges/bridge-registry.ts";
import { LastWords } from "../lib/bridges/chat-waits.ts";
import { DingTalkBridgeManager } from "../lib/bridges/dingtalk-bridge-manager.ts";
import { WeChatBridgeManager } from "../lib/bridges/wechat-bridge-manager.ts";
import { FeishuRegistration } from "../lib/feishu/app-registration.ts";
import { FeishuBridgeManager } from "../lib/feishu/feishu-bridge-manager.ts";
import { PresenceService } from "../lib/feishu/presence.ts";
import type { BotServices } from "../lib/run/run-needs.ts";
import type { StartContext } from "./start-context.ts";

/**
 * Delayed, because loading an SDK blocks the core for almost half a second, and the window should get its first answers
 * before.
 */
const START_DELAY_MS = 2000;
/** Shorter than the time that all services have when the program quits. */
const LAST_WORDS_LIMIT_MS = 4000;

let delayedStart: NodeJS.Timeout | undefined;

export function createBots(given: Omit<BridgeNeeds, "lastWords">, power: Power): Bots {
  const lastWords = new LastWords();
  const needs = { ...given, lastWords };
  const feishu = new FeishuBridgeManager(needs);
  const dingtalk = new DingTalkBridgeManager(needs);
  const wechat = new WeChatBridgeManager(needs);
  const registry = new BridgeRegistry();
  for (const manager of [feishu, dingtalk, wechat]) registry.registerBridge(manager.toRegistryEntry());

  const hooks: BotServices = {
    ensureSessionMirror: (session) => void feishu.ensureSessionMirror(session),
    renameSessionMirror: (session) => feishu.renameSessionMirror(session),
    async startSessionMirrorRun(sessionId) {
      const session = needs.agents.sessions.getAgentSessionMeta(sessionId);
      if (session) await feishu.startSessionMirrorRun(session);
    },
    stopSessionMirrorRun: (sessionId) => feishu.stopSessionMirrorRun(sessionId),
    followMovedSessions() {
      for (const manager of [dingtalk, wechat, feishu]) manager.followMovedSessions();
    },
    removeChatBindings(workspaceId, sessionIds) {
      for (const [name, manager] of Object.entries({ 钉钉: dingtalk, 微信: wechat, 飞书: feishu })) {
        const count = manager.removeBindingsForDeletedWorkspace({ workspaceId, sessionIds: new Set(sessionIds) });
        if (count > 0) console.log(`[项目删除] 已移除 ${count} 条${name}聊天绑定`);
      }
    },
  };
  const presence = new PresenceService(needs.getMainWindow, power);
  return {
    feishu,
    dingtalk,
    wechat,
    registry,
    feishuRegistration: new FeishuRegistration(),
    presence,
    lastWords,
    hooks,
  };
}

export function startAllBridges({ services }: StartContext): void {
  delayedStart = setTimeout(() => services.bots.registry.startAllBridges(), START_DELAY_MS).unref();
}

/** Called before the runs are paused. */
export function refuseChatRuns({ services }: Pick<StartContext, "services">): void {
  services.bots.lastWords.beginClosing();
}

/** The chats that wait for a run are first told that it has ended. */
export async function stopAllBridges({ services: { bots } }: Pick<StartContext, "services">): Promise<void> {
  clearTimeout(delayedStart);
  bots.feishuRegistration.cancel();
  await bots.lastWords.close(LAST_WORDS_LIMIT_MS);
  bots.registry.stopAllBridges();
}
