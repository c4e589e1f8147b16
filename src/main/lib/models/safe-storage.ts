// The system's secure storage for stores that keep secrets. Modules take it from here at the moment of use, since they
// are loaded before the desktop host is ready.
import type { Secrets } from "../../../host/host.ts";

let installed: Secrets | undefined;

/** Called once at start, when the host is ready. */
export function installSecureStorage(secrets: Secrets | undefined): void {
  installed = secrets;
}

/** While there is no storage, nothing can be encrypted. */
export const lazySafeStorage = {
  isEncryptionAvailable: (): boolean => installed?.available() ?? false,
  encryptString: (text: string): Uint8Array => requireSecrets().encrypt(text),
  decryptString: (bytes: Uint8Array): string => requireSecrets().decrypt(bytes),
};

function requireSecrets(): Secrets {
  if (!installed) throw new Error("系统安全存储不可用");
  return installed;
}
