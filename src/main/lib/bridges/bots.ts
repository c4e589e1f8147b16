// The bots of all platforms, as the rest of the core holds them. Making them loads no bridge and no SDK.
import type { Power } from "../../../host/host.ts";
import { FeishuRegistration } from "../feishu/app-registration.ts";
import { FeishuBridgeManager } from "../feishu/feishu-bridge-manager.ts";
import { PresenceService } from "../feishu/presence.ts";
import type { BotServices } from "../run/run-needs.ts";
import type { BridgeNeeds } from "./bridge-needs.ts";
import { BridgeRegistry } from "./bridge-registry.ts";
import { DingTalkBridgeManager } from "./dingtalk-bridge-manager.ts";
import { WeChatBridgeManager } from "./wechat-bridge-manager.ts";

export interface Bots {
  feishu: FeishuBridgeManager;
  dingtalk: DingTalkBridgeManager;
  wechat: WeChatBridgeManager;
  registry: BridgeRegistry;
  feishuRegistration: FeishuRegistration;
  presence: PresenceService;
  /** What the requests about sessions and projects tell the bots. */
  hooks: BotServices;
}

export function createBots(needs: BridgeNeeds, power: Power): Bots {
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
    removeChatBindings(workspaceId, sessionIds) {
      for (const [name, manager] of Object.entries({ 钉钉: dingtalk, 微信: wechat, 飞书: feishu })) {
        const count = manager.removeBindingsForDeletedWorkspace({ workspaceId, sessionIds: new Set(sessionIds) });
        if (count > 0) console.log(`[项目删除] 已移除 ${count} 条${name}聊天绑定`);
      }
    },
  };
  const presence = new PresenceService(needs.getMainWindow, power);
  return { feishu, dingtalk, wechat, registry, feishuRegistration: new FeishuRegistration(), presence, hooks };
}
