// Computes a DingTalk bot's id from its client id, so that a bot that is removed and added again finds its chats. The
// file with its chats is named after the id, and renamed with it.
import { createHash, randomUUID } from "node:crypto";
import { existsSync, rmSync } from "node:fs";
import type { DingTalkBotConfig } from "@velmora/shared/types/chat-bridges.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { renameWhenFree } from "../../../host/busy-files.ts";
import { getDingTalkBotBindingsPath, getDingTalkBotUnsentPath } from "../storage/config-paths.ts";
import { readJsonFileForUpdate, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { createBridgeLog } from "./bridge-log.ts";

const DINGTALK_BOT_ID_PREFIX = "dingtalk-bot-";
const log = createBridgeLog("钉钉配置");

export function createStableDingTalkBotId(clientId: string): string | undefined {
  const trimmed = clientId.trim();
  if (!trimmed) return undefined;
  return DINGTALK_BOT_ID_PREFIX + createHash("sha256").update(trimmed).digest("hex").slice(0, 16);
}

/** Returns the computed id. If another bot has it, returns the current id, or a new one. */
export function chooseBotId(clientId: string, currentId: string | undefined, takenIds: readonly string[]): string {
  const wanted = [createStableDingTalkBotId(clientId), currentId];
  return wanted.find((id) => id && !takenIds.includes(id)) ?? randomUUID();
}

/** The id that each bot should have. If two bots have the same id, the first one keeps it. */
export function resolveBotIds(bots: readonly DingTalkBotConfig[]): string[] {
  const ids: string[] = [];
  for (const [index, { id, clientId = "" }] of bots.entries()) {
    const later = bots.slice(index + 1).map((bot) => bot.id);
    ids.push(chooseBotId(clientId, id, [...ids, ...later.filter((other) => other !== id)]));
  }
  return ids;
}

/** If this fails, it is only logged, and the bot's chats start new sessions. */
export function migrateDingTalkBindingFile(oldId: string, newId: string): void {
  const source = getDingTalkBotBindingsPath(oldId);
  const target = getDingTalkBotBindingsPath(newId);
  if (oldId === newId) return;
  // These answers belong to the old app, which is gone.
  rmSync(getDingTalkBotUnsentPath(oldId), { force: true });
  if (!existsSync(source)) return;
  try {
    if (existsSync(target)) writeJsonFileAtomic(target, mergeBindings(source, target));
    else renameWhenFree(source, target);
    // The backup is removed as well, or the old file would be restored from it.
    for (const path of [source, `${source}.bak`]) rmSync(path, { force: true });
    log.info(`已迁移 Bot 绑定文件: ${oldId} → ${newId}`);
  } catch (error) {
    log.warn("迁移 Bot 绑定文件失败:", error);
  }
}

/** If both files contain a chat, the later one counts. */
function mergeBindings(...paths: string[]): unknown[] {
  const entries = paths.flatMap((path) => readJsonFileForUpdate<unknown[]>(path, { accepts: Array.isArray }) ?? []);
  const bindings = entries.filter(isRecord).filter(({ chatId }) => typeof chatId === "string");
  return [...new Map(bindings.map((binding) => [binding.chatId, binding])).values()];
}
