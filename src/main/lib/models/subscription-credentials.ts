// The login of a subscription channel from an older version. It is stored as JSON text in place of a key.
import { parseJsonRecord } from "@velmora/shared/utils/parse-json.ts";

export interface XaiOAuthCredentials {
  access: string;
  refresh: string;
  /** In milliseconds since 1970. */
  expires: number;
}

export interface CodexOAuthCredentials extends XaiOAuthCredentials {
  accountId?: string;
}

const EXPIRY_SKEW_MS = 60_000;

export function parseXaiCredentials(text: string): XaiOAuthCredentials | undefined {
  const record = parseJsonRecord(text);
  if (!record) return undefined;
  const { access, refresh, expires } = record;
  const isComplete = typeof access === "string" && typeof refresh === "string" && typeof expires === "number";
  return isComplete && access && refresh ? { access, refresh, expires } : undefined;
}

export function parseCodexCredentials(text: string): CodexOAuthCredentials | undefined {
  const credentials = parseXaiCredentials(text);
  const accountId = parseJsonRecord(text)?.accountId;
  return credentials && { ...credentials, ...(typeof accountId === "string" && accountId && { accountId }) };
}

export function serializeXaiCredentials({ access, refresh, expires }: XaiOAuthCredentials): string {
  return JSON.stringify({ access, refresh, expires });
}

export function serializeCodexCredentials({ access, refresh, expires, accountId }: CodexOAuthCredentials): string {
  return JSON.stringify({ access, refresh, expires, accountId });
}

/** True a little before the login really expires, so that it is still valid during the next request. */
export function isXaiCredentialExpired({ expires }: XaiOAuthCredentials, skewMs = EXPIRY_SKEW_MS): boolean {
  return Date.now() >= expires - skewMs;
}

export const isCodexCredentialExpired = isXaiCredentialExpired;
