// The system's secure storage for secrets, for stores that are modules. It is only available some time after the start,
// so they get it from here when they use it.
import type { Secrets } from "../../../host/host.ts";

let installed: Secrets | undefined;

/** Called once at start. */
export function installSecureStorage(secrets: Secrets | undefined): void {
  installed = secrets;
}

/** Without secure storage, nothing can be encrypted. */
export const lazySafeStorage = {
  isEncryptionAvailable: (): boolean => installed?.available() ?? false,
  encryptString: (text: string): Uint8Array => requireSecrets().encrypt(text),
  decryptString: (bytes: Uint8Array): string => requireSecrets().decrypt(bytes),
};

function requireSecrets(): Secrets {
  if (!installed) throw new Error("系统安全存储不可用");
  return installed;
}
