// The format of stored secrets: a version byte, a random nonce, the AES-256-GCM tag and the encrypted text. If any of
// it was changed, decrypting fails.
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";

const VERSION = 1;
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;
const HEAD_LENGTH = 1 + NONCE_LENGTH + TAG_LENGTH;

export const SECRET_KEY_LENGTH = 32;

export function encryptText(key: Uint8Array, text: string): Uint8Array {
  const nonce = randomBytes(NONCE_LENGTH);
  const cipher = createCipheriv("aes-256-gcm", key, nonce);
  const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), body]);
}

/** The encrypted data is damaged. The key itself could be read. */
export class DamagedSecretError extends Error {}

export function decryptText(key: Uint8Array, bytes: Uint8Array): string {
  if (bytes.length < HEAD_LENGTH || bytes[0] !== VERSION) throw new DamagedSecretError("Not a secret of this program");
  const nonce = bytes.subarray(1, 1 + NONCE_LENGTH);
  const decipher = createDecipheriv("aes-256-gcm", key, nonce, { authTagLength: TAG_LENGTH });
  decipher.setAuthTag(bytes.subarray(1 + NONCE_LENGTH, HEAD_LENGTH));
  try {
    return Buffer.concat([decipher.update(bytes.subarray(HEAD_LENGTH)), decipher.final()]).toString("utf8");
  } catch (cause) {
    throw new DamagedSecretError("The secret was altered or belongs to another key", { cause });
  }
}
