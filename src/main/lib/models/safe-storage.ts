// The system's secure storage for stores that keep secrets. Modules take it from here at the moment of use, since they
// are loaded before the desktop host is ready.
import type { Secrets } from "../../../host/host.ts";

export interface SafeStorage {
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Uint8Array;
  decryptString(bytes: Uint8Array): string;
}

let installed: Secrets | undefined;

/** Called once at start, when the host is ready. */
export function installSecureStorage(secrets: Secrets | undefined): void {
  installed = secrets;
}

export const lazySafeStorage = createLazySafeStorage(() => installed);

/** Looks the storage up at each call. While there is none, nothing can be encrypted. */
export function createLazySafeStorage(find: () => Secrets | undefined): SafeStorage {
  const require = (): Secrets => {
    const secrets = find();
    if (!secrets) throw new Error("系统安全存储不可用");
    return secrets;
  };
  return {
    isEncryptionAvailable: () => find()?.available() ?? false,
    encryptString: (text) => require().encrypt(text),
    decryptString: (bytes) => require().decrypt(bytes),
  };
}
