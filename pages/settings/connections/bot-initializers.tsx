// Receives the statuses of the Feishu and DingTalk bots while the main window is open.
import type { BotIdentity, BridgeStatus } from "@velmora/shared/types/chat-bridges.ts";
import { type PrimitiveAtom, useSetAtom, useStore } from "jotai";
import { useEffect } from "react";
import { currentConversationIdAtom } from "../../state/chat.ts";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";
import { type BotStatusMap, dingTalkBotStatusesAtom, feishuBotStatusesAtom } from "./bot-statuses.ts";

const PRESENCE_INTERVAL_MS = 5000;

type OneStatus = BridgeStatus & Partial<BotIdentity>;

interface StatusSource {
  tag: string;
  defaultName: string;
  cell: PrimitiveAtom<BotStatusMap>;
  loadAll(): Promise<{ bots: BotStatusMap }>;
  loadFirst(): Promise<OneStatus>;
  follow(listener: (status: OneStatus) => void): () => void;
}

const FEISHU: StatusSource = {
  tag: "FeishuInitializer",
  defaultName: "飞书助手",
  cell: feishuBotStatusesAtom,
  loadAll: () => pageBridge.getFeishuMultiStatus(),
  loadFirst: () => pageBridge.getFeishuStatus(),
  follow: (listener) => pageBridge.onFeishuStatusChanged(listener),
};

const DINGTALK: StatusSource = {
  tag: "DingTalkInitializer",
  defaultName: "钉钉助手",
  cell: dingTalkBotStatusesAtom,
  loadAll: () => pageBridge.getDingTalkMultiStatus(),
  loadFirst: () => pageBridge.getDingTalkStatus(),
  follow: (listener) => pageBridge.onDingTalkStatusChanged(listener),
};

/** Also tells the core which session is open. */
export function FeishuInitializer() {
  useBotStatuses(FEISHU);
  const store = useStore();
  useEffect(() => {
    const report = () => {
      const activeSessionId = store.get(currentAgentSessionIdAtom) ?? store.get(currentConversationIdAtom);
      // A failure doesn't matter, because the next report follows soon.
      pageBridge.reportFeishuPresence({ activeSessionId, lastInteractionAt: Date.now() }).catch(() => {});
    };
    const timer = setInterval(report, PRESENCE_INTERVAL_MS);
    window.addEventListener("focus", report);
    window.addEventListener("blur", report);
    return () => {
      clearInterval(timer);
      window.removeEventListener("focus", report);
      window.removeEventListener("blur", report);
    };
  }, [store]);
  return null;
}

export function DingTalkInitializer() {
  useBotStatuses(DINGTALK);
  return null;
}

function useBotStatuses({ tag, defaultName, cell, loadAll, loadFirst, follow }: StatusSource): void {
  const setStatuses = useSetAtom(cell);
  useEffect(() => {
    const toMap = ({ botId = "default", botName = defaultName, ...status }: OneStatus) => ({
      [botId]: { ...status, botId, botName },
    });
    loadAll()
      .then(
        ({ bots }) => bots,
        () => loadFirst().then(toMap),
      )
      .then(setStatuses, (error) => console.error(`[${tag}] 加载状态失败:`, error));
    return follow((status) => setStatuses((all) => ({ ...all, ...toMap(status) })));
  }, [tag, defaultName, loadAll, loadFirst, follow, setStatuses]);
}
