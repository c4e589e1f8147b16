// The person's proxy settings, in "proxy-settings.json", and the proxy to use. User name and password are encrypted in
// the file.
import type { ProxySettings, SystemProxyDetection } from "@velmora/shared/types/model-channel.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { getProxySettingsPath } from "../storage/config-paths.ts";
import { defineFields } from "../storage/record-fields.ts";
import { readJsonFileForUpdate, readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import {
  isSameProxyHost,
  joinProxyAddress,
  MASK,
  type ProxyCredentials,
  redactProxyUrl,
  splitProxyAddress,
} from "./proxy-address.ts";
import { lazySafeStorage } from "./safe-storage.ts";
import { type DetectionSources, detectSystemProxy } from "./system-proxy-detector.ts";

interface StoredProxySettings extends ProxySettings {
  /** Encrypted and written as base64. In files of older versions, `manualUrl` contains both. */
  manualCredentials?: string;
}

const PRIVATE = 0o600;
const FIELDS = defineFields<StoredProxySettings>("代理配置", {
  enabled: "flag",
  mode: "text",
  manualUrl: "text",
  manualCredentials: "text",
});
const READING = { mode: PRIVATE, accepts: isRecord };

/** For pages: user name and password are replaced by "***". */
export async function getProxySettings(): Promise<ProxySettings> {
  const { enabled, mode, manualUrl, manualCredentials } = readSettings();
  const { address, credentials } = splitProxyAddress(manualUrl);
  const isPublic = !manualCredentials && !credentials;
  return { enabled, mode, manualUrl: isPublic ? manualUrl : maskProxyAddress(address) };
}

/** For pages: the proxy of the operating system, also without user name and password. */
export async function describeSystemProxy(sources?: Partial<DetectionSources>): Promise<SystemProxyDetection> {
  const detection = await detectSystemProxy(sources);
  const { proxyUrl = "", message } = detection;
  const { address, credentials } = splitProxyAddress(proxyUrl);
  if (!credentials) return detection;
  const shown = maskProxyAddress(address);
  return { ...detection, proxyUrl: shown, message: message.split(proxyUrl).join(shown) };
}

/** "***" stands for the stored user name or password, if the address has the same host. */
export async function saveProxySettings({ enabled, mode, manualUrl }: ProxySettings): Promise<void> {
  try {
    FIELDS.assert({ enabled, mode, manualUrl });
    const stored = complete(readJsonFileForUpdate(getProxySettingsPath(), READING));
    const wasPlain = Boolean(splitProxyAddress(stored.manualUrl).credentials);
    const given = splitProxyAddress(manualUrl);
    const manualCredentials = given.credentials && protect(given.address, given.credentials, stored);
    const settings: StoredProxySettings = { enabled, mode, manualUrl: given.address, manualCredentials };
    // No backup if the old file contains the password unencrypted.
    writeJsonFileAtomic(getProxySettingsPath(), settings, { mode: PRIVATE, skipBackup: wasPlain });
    const shown = manualUrl && redactProxyUrl(manualUrl);
    console.log("[代理配置] 配置已保存:", { enabled, mode, manualUrl: shown });
  } catch (error) {
    console.error("[代理配置] 保存配置失败:", error);
    throw new Error("保存代理配置失败", { cause: error });
  }
}

/** The proxy for an operation. This may ask the operating system, so call it once and pass the address on. */
export async function getEffectiveProxyUrl(): Promise<string | undefined> {
  const settings = readSettings();
  if (!settings.enabled) return undefined;
  if (settings.mode === "system") {
    const { proxyUrl, message } = await detectSystemProxy();
    if (proxyUrl) console.log("[代理配置] 使用系统代理:", redactProxyUrl(proxyUrl));
    else console.warn("[代理配置] 系统代理检测失败:", message);
    return proxyUrl;
  }
  if (!settings.manualUrl.trim()) return undefined;
  const proxyUrl = joinProxyAddress(splitProxyAddress(settings.manualUrl).address, readableCredentials(settings));
  console.log("[代理配置] 使用手动配置代理:", redactProxyUrl(proxyUrl));
  return proxyUrl;
}

function readSettings(): StoredProxySettings {
  return complete(readJsonFileSafe(getProxySettingsPath(), READING));
}

/** Adds missing members, since people may write the file by hand. */
function complete(stored: Partial<StoredProxySettings> | null): StoredProxySettings {
  const { enabled, mode, manualUrl, manualCredentials } = FIELDS.dropBad(stored ?? {});
  return { enabled: enabled ?? false, mode: mode ?? "system", manualUrl: manualUrl ?? "", manualCredentials };
}

function maskProxyAddress(address: string): string {
  return address.replace(/^([a-z][a-z\d+.-]*:\/\/)?/i, `$1${MASK}:${MASK}@`);
}

/**
 * Encrypts the credentials. "***" is replaced by the stored value; if both are "***", the stored text is used without
 * decrypting it.
 */
function protect(
  address: string,
  { username, password }: ProxyCredentials,
  stored: StoredProxySettings,
): string | undefined {
  if (username !== MASK && password !== MASK) return encrypt({ username, password });
  const known = isSameProxyHost(splitProxyAddress(stored.manualUrl).address, address) ? stored : undefined;
  if (username === password && known?.manualCredentials) return known.manualCredentials;
  const earlier = known && storedCredentials(known);
  const filled = {
    username: username === MASK ? (earlier?.username ?? "") : username,
    password: password === MASK ? (earlier?.password ?? "") : password,
  };
  return filled.username || filled.password ? encrypt(filled) : undefined;
}

function storedCredentials({ manualUrl, manualCredentials }: StoredProxySettings): ProxyCredentials | undefined {
  if (!manualCredentials) return splitProxyAddress(manualUrl).credentials;
  return JSON.parse(lazySafeStorage.decryptString(Buffer.from(manualCredentials, "base64"))) as ProxyCredentials;
}

/** If they can't be decrypted, the proxy is used without them, since its own error explains the problem. */
function readableCredentials(settings: StoredProxySettings): ProxyCredentials | undefined {
  try {
    return storedCredentials(settings);
  } catch (error) {
    console.error("[代理配置] 无法读取代理的用户名和密码:", error);
    return undefined;
  }
}

function encrypt(credentials: ProxyCredentials): string {
  return Buffer.from(lazySafeStorage.encryptString(JSON.stringify(credentials))).toString("base64");
}
