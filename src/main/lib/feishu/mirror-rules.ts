// The session mirror: which sessions get a Feishu group of their own, through which bot, under what name, and for whom.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { FeishuBotConfig } from "@velmora/shared/types/chat-bridges.ts";
import type { FeishuSessionMirrorSettings } from "@velmora/shared/types/settings.ts";
import { normalizeFeishuSessionMirrorSettings, normalizeOpenId } from "@velmora/shared/utils/bot-rules.ts";
import { headOf } from "@velmora/shared/utils/cut-text.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { createBridgeLog, shortId } from "../bridges/bridge-log.ts";
import { feishuBots, isFeishuBotRunnable } from "../bridges/feishu-config.ts";
import { isBound } from "../sessions/team-association.ts";
import { getFeishuBotMetadataPath } from "../storage/config-paths.ts";
import { readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";

const MAX_GROUP_NAME_LENGTH = 60;
const UNNAMED_TITLES = ["", "新 Agent 会话"];

export const mirrorLog = createBridgeLog("飞书 Session 镜像");

export function isExternalSessionMirrorAllowed(session: AgentSessionMeta): boolean {
  return !isBound(session);
}

export function resolveSessionMirrorBot(setting: FeishuSessionMirrorSettings | undefined): FeishuBotConfig | undefined {
  const { botId } = normalizeFeishuSessionMirrorSettings(setting);
  const bot = botId ? feishuBots.find(botId) : undefined;
  return bot && isFeishuBotRunnable(bot) ? bot : undefined;
}

export function buildSessionMirrorGroupName({ id, title }: Pick<AgentSessionMeta, "id" | "title">): string {
  const name = `Velmora - ${UNNAMED_TITLES.includes(title.trim()) ? `新工作 ${shortId(id)}` : title.trim()}`;
  return name.length > MAX_GROUP_NAME_LENGTH ? `${headOf(name, MAX_GROUP_NAME_LENGTH - 3)}...` : name;
}

/** The person for whom the bot creates groups. */
export function loadMirrorUser(botId: string): string | undefined {
  const stored = readJsonFileSafe<Record<string, unknown>>(getFeishuBotMetadataPath(botId), { accepts: isRecord });
  return normalizeOpenId(stored?.lastInteractedUserOpenId);
}

export function saveMirrorUser(botId: string, openId: string): void {
  try {
    writeJsonFileAtomic(getFeishuBotMetadataPath(botId), { lastInteractedUserOpenId: openId });
  } catch (error) {
    mirrorLog.error(`保存 Bot ${botId} 的镜像用户身份失败:`, error);
  }
}
