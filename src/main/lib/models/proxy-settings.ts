// The user's proxy choice, in "proxy-settings.json", and the proxy that follows from it. User name and password are kept
// encrypted; only the request itself sees them.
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
  /** Encrypted, in base64. Files of older versions hold both in `manualUrl`. */
  manualCredentials?: string;
}

const PRIVATE = 0o600;
const FIELDS = defineFields<StoredProxySettings>("代理配置", {
  text: ["mode", "manualUrl", "manualCredentials"],
  flag: ["enabled"],
});
const READING = { mode: PRIVATE, accepts: isRecord };

/** For the pages: a user name and a password read "***". */
export async function getProxySettings(): Promise<ProxySettings> {
  const { enabled, mode, manualUrl, manualCredentials } = readSettings();
  const { address, credentials } = splitProxyAddress(manualUrl);
  const isPublic = !manualCredentials && !credentials;
  return { enabled, mode, manualUrl: isPublic ? manualUrl : maskProxyAddress(address) };
}

/** For the pages: what the operating system says, likewise without a user name and a password. */
export async function describeSystemProxy(sources?: Partial<DetectionSources>): Promise<SystemProxyDetection> {
  const detection = await detectSystemProxy(sources);
  const { proxyUrl = "", message } = detection;
  const { address, credentials } = splitProxyAddress(proxyUrl);
  if (!credentials) return detection;
  const shown = maskProxyAddress(address);
  return { ...detection, proxyUrl: shown, message: message.split(proxyUrl).join(shown) };
}

/** "***" stands for the stored user name or password, as long as the address names the same host. */
export async function saveProxySettings({ enabled, mode, manualUrl }: ProxySettings): Promise<void> {
  try {
    FIELDS.assert({ enabled, mode, manualUrl });
    const stored = complete(readJsonFileForUpdate(getProxySettingsPath(), READING));
    const wasPlain = Boolean(splitProxyAddress(stored.manualUrl).credentials);
    const given = splitProxyAddress(manualUrl);
    const manualCredentials = given.credentials && protect(given.address, given.credentials, stored);
    const settings: StoredProxySettings = { enabled, mode, manualUrl: given.address, manualCredentials };
    // A backup would keep the plain password of an older file.
    writeJsonFileAtomic(getProxySettingsPath(), settings, { mode: PRIVATE, skipBackup: wasPlain });
    const shown = manualUrl && redactProxyUrl(manualUrl);
    console.log("[代理配置] 配置已保存:", { enabled, mode, manualUrl: shown });
  } catch (error) {
    console.error("[代理配置] 保存配置失败:", error);
    throw new Error("保存代理配置失败", { cause: error });
  }
}

/** The proxy for one operation. In system mode this asks the operating system, so ask once and pass the address on. */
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

/** People write the file by hand, and leave out what they don't need. */
function complete(stored: Partial<StoredProxySettings> | null): StoredProxySettings {
  const { enabled, mode, manualUrl, manualCredentials } = FIELDS.dropBad(stored ?? {});
  return { enabled: enabled ?? false, mode: mode ?? "system", manualUrl: manualUrl ?? "", manualCredentials };
}

function maskProxyAddress(address: string): string {
  return address.replace(/^([a-z][a-z\d+.-]*:\/\/)?/i, `$1${MASK}:${MASK}@`);
}

/** The credentials as they are stored. Masked ones are taken over, without a look at them where that is possible. */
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

/** Without them the proxy refuses the request and says why, which tells more than a run without a proxy. */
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
