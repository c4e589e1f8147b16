// Removes secrets from everything in an issue report.
import { redactApiKeys, redactSensitiveLogText } from "@velmora/shared/utils/log-redaction.ts";

const MARKER = "[REDACTED]";
const BEARER = /\bBearer\s+[\w.~+/=-]+/gi;
const COOKIE = /(cookie["']?\s*[:=]\s*)(?:"[^"]*"|'[^']*'|[^\r\n]+)/gi;
const SECRET_NAME =
  /password|passwd|secret|api[-_]?key|authorization|cookie|credential|^token$|(?:access|refresh|auth)[-_]?token/i;

export function redactReportText(text: string): string {
  return redactApiKeys(redactSensitiveLogText(text).replace(BEARER, MARKER)).replace(COOKIE, `$1${MARKER}`);
}

/**
 * Returns a copy. Call it before converting the value to JSON: there, a key at the beginning of a line would follow the
 * "n" of "\n", and not be recognised.
 */
export function redactReportValue(value: unknown): unknown {
  if (typeof value === "string") return redactReportText(value);
  if (Array.isArray(value)) return value.map(redactReportValue);
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, SECRET_NAME.test(name) ? MARKER : redactReportValue(member)]),
  );
}
