// Secrets in the bots' files are encrypted by the secure storage and written as base64. An empty text means that there
// is none.
import { lazySafeStorage } from "../models/safe-storage.ts";
import type { BridgeLog } from "./bridge-log.ts";

export function sealSecret(secret: string): string {
  if (!secret) return "";
  if (!lazySafeStorage.isEncryptionAvailable()) throw new Error("系统安全存储不可用，无法保存连接密钥");
  return Buffer.from(lazySafeStorage.encryptString(secret)).toString("base64");
}

/** Without secure storage, the text itself is the secret, since earlier versions stored it like that. */
export function unsealSecret(sealed: string, name: string, log: BridgeLog): string {
  if (!sealed || !lazySafeStorage.isEncryptionAvailable()) return sealed ?? "";
  try {
    return lazySafeStorage.decryptString(Buffer.from(sealed, "base64"));
  } catch (error) {
    log.error(`解密 ${name} 失败:`, error);
    throw new Error(`解密 ${name} 失败`, { cause: error });
  }
}
