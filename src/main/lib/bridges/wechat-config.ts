// The WeChat login, in "wechat.json", and the position up to which messages were received.
import { existsSync, readFileSync, rmSync } from "node:fs";
import type { WeChatConfig, WeChatCredentials } from "@velmora/shared/types/chat-bridges.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { getWeChatConfigPath, getWeChatSyncPath } from "../storage/config-paths.ts";
import {
  readJsonFileForUpdate,
  readJsonFileSafe,
  writeJsonFileAtomic,
  writeTextFileAtomic,
} from "../storage/safe-file.ts";
import { createBridgeLog } from "./bridge-log.ts";
import { textOf } from "./chat-text.ts";
import { sealSecret, unsealSecret } from "./sealed-secret.ts";

const SIGNED_OUT: WeChatConfig = { enabled: false, credentials: null };
const log = createBridgeLog("微信配置");

export function getWeChatConfig(): WeChatConfig {
  return read(readJsonFileSafe);
}

/** For a new login, which begins without a default workspace. */
export function saveWeChatCredentials(credentials: WeChatCredentials): WeChatConfig {
  const sealed = { ...credentials, botToken: sealSecret(credentials.botToken) };
  const config = { enabled: true, credentials: sealed };
  writeJsonFileAtomic(getWeChatConfigPath(), config);
  log.info("凭证已保存");
  return config;
}

export function getDecryptedCredentials(): WeChatCredentials | undefined {
  const { credentials } = getWeChatConfig();
  return credentials ? { ...credentials, botToken: unsealSecret(credentials.botToken, "Bot Token", log) } : undefined;
}

export function updateWeChatDefaultWorkspace(defaultWorkspaceId: string): void {
  writeJsonFileAtomic(getWeChatConfigPath(), { ...read(readJsonFileForUpdate), defaultWorkspaceId });
}

/** Stores the owner for a login that didn't name one. */
export function saveWeChatOwner(ilinkUserId: string): void {
  const config = read(readJsonFileForUpdate);
  if (!config.credentials) return;
  writeJsonFileAtomic(getWeChatConfigPath(), { ...config, credentials: { ...config.credentials, ilinkUserId } });
}

export function clearWeChatCredentials(): void {
  const path = getWeChatConfigPath();
  writeJsonFileAtomic(path, SIGNED_OUT, { skipBackup: true });
  // The backup contains the token as well.
  rmSync(`${path}.bak`, { force: true });
  log.info("凭证已清除");
}

function read(readFile: typeof readJsonFileSafe): WeChatConfig {
  return { ...SIGNED_OUT, ...readFile<Partial<WeChatConfig>>(getWeChatConfigPath(), { accepts: isRecord }) };
}

/** Empty at first. The platform then returns a new one. */
export function loadWeChatCursor(): string {
  const path = getWeChatSyncPath();
  try {
    return existsSync(path) ? textOf(JSON.parse(readFileSync(path, "utf8")).get_updates_buf) : "";
  } catch {
    log.warn("同步游标无法读取，已忽略");
    return "";
  }
}

export function saveWeChatCursor(cursor: string): void {
  try {
    writeTextFileAtomic(getWeChatSyncPath(), JSON.stringify({ get_updates_buf: cursor }));
  } catch (error) {
    log.warn("保存同步游标失败:", error);
  }
}
