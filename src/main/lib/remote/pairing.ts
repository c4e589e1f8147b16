// The connection between this computer and a phone: its secret, the encrypted file with it, and the addresses of the
// relay.

import { randomBytes } from "node:crypto";
import { existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { keepsCredentials } from "@velmora/shared/utils/service-address.ts";
import { retryWhileBusy } from "../../../host/busy-files.ts";
import { lazySafeStorage } from "../models/safe-storage.ts";
import { writePrivateAtomic } from "../storage/private-file.ts";

export interface RemoteControlPairing {
  sid: string;
  secret: string;
  /** True if it is connected at each start. */
  enabled: boolean;
}

export function createPairing(): RemoteControlPairing {
  return { sid: randomBytes(18).toString("base64url"), secret: randomBytes(32).toString("base64url"), enabled: true };
}

export function hasStoredPairing(): boolean {
  return existsSync(pairingPath());
}

/** Undefined if the file can't be decrypted. */
export function loadPairing(): RemoteControlPairing | undefined {
  if (!hasStoredPairing() || !lazySafeStorage.isEncryptionAvailable()) return undefined;
  try {
    const { sid, secret, enabled } = JSON.parse(lazySafeStorage.decryptString(readFileSync(pairingPath())));
    return typeof sid === "string" && typeof secret === "string"
      ? { sid, secret, enabled: enabled === true }
      : undefined;
  } catch {
    // The error isn't logged, since it may contain the secret.
    console.warn("[手机直连] 无法读取已保存的配对");
    return undefined;
  }
}

/** Without `pairing`, the stored one is deleted. */
export function savePairing(pairing: RemoteControlPairing | undefined): void {
  const path = pairingPath();
  if (!pairing) {
    retryWhileBusy(() => rmSync(path, { force: true }));
    return;
  }
  if (!lazySafeStorage.isEncryptionAvailable()) {
    throw new Error("系统安全存储不可用，无法保存手机配对。请启用系统密钥库后重试。");
  }
  writePrivateAtomic(path, lazySafeStorage.encryptString(JSON.stringify(pairing)));
}

export function remoteControlUrls(address: string): { pageUrl: string; relayUrl: string } {
  const url = new URL(address);
  if (!keepsCredentials(url)) throw new Error("手机直连需要 HTTPS 地址");
  return { pageUrl: `${url.origin}/phone/`, relayUrl: `${url.origin.replace(/^http/, "ws")}/phone-relay/ws` };
}

function pairingPath(): string {
  const folder = process.env.VELMORA_PERSONAL_RUNTIME_ROOT;
  if (!folder) throw new Error("个人数据目录尚未就绪");
  return join(folder, "remote-control.v1.enc");
}
