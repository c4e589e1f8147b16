// Keeps secrets out of logs, reports and error records. A secret is recognised by the name that it stands under: in a
// header, in a "name: value" pair, in the query of an address, or as the key of a record.
import { API_KEY_PATTERN } from "../config/credential-prefixes.ts";

const MARKER = "[REDACTED]";

const SENSITIVE_NAMES = [
  "api[-_]?key",
  "client[-_]?secret",
  "app[-_]?secret",
  "access[-_]?token",
  "refresh[-_]?token",
  "authorization",
  "authentication",
  "credential",
  "password",
  "webhook",
  "download[-_]?code",
].join("|");

/** Longer names count too, such as "passwordHint". Their length is bounded, so that a long word costs no time. */
const NAME_IN_TEXT = `(?:(?:${SENSITIVE_NAMES})[\\w-]{0,64}|token)`;

/** Quoted texts, also those inside an escaped JSON text, or whatever stands up to the next separator. */
const VALUE = [
  "\\[REDACTED\\]",
  '"[^"\\\\]*(?:\\\\.[^"\\\\]*)*"',
  "'[^'\\\\]*(?:\\\\.[^'\\\\]*)*'",
  '\\\\"[^"\\\\]*(?:\\\\[^"][^"\\\\]*)*\\\\"',
  "[^,\\s}\\]]+",
].join("|");

const SENSITIVE_KEY = new RegExp(`${SENSITIVE_NAMES}|token`, "i");
const AUTHORIZATION = /((?:authorization|authentication)\s*[:=]\s*)(?:bearer|basic)\s+[^\s,;]+/gi;
const PAIR = new RegExp(`(${NAME_IN_TEXT}(?:\\\\?["'])?\\s*[:=]\\s*)(?:${VALUE})`, "gi");
const QUERY_PARAMETER = new RegExp(`([?&][\\w-]{0,64}${NAME_IN_TEXT}=)[^&#\\s]*`, "gi");

export function isSensitiveKey(key: string): boolean {
  return SENSITIVE_KEY.test(key);
}

export function redactSensitiveLogText(text: string): string {
  return [AUTHORIZATION, PAIR, QUERY_PARAMETER].reduce((rest, pattern) => rest.replace(pattern, `$1${MARKER}`), text);
}

/** Strikes out API keys wherever they stand, and nothing else: for texts that a person reads. */
export function redactApiKeys(text: string): string {
  return text.replace(API_KEY_PATTERN, MARKER);
}

/** A redacted copy; the value itself stays as it is. */
export function redactSensitiveLogValue(value: unknown): unknown {
  return redactValue(value, new Set());
}

function redactValue(value: unknown, visited: Set<object>): unknown {
  if (typeof value === "string") return redactSensitiveLogText(value);
  if (typeof value !== "object" || value === null) return value;
  if (visited.has(value)) return "[Circular]";
  visited.add(value);
  if (value instanceof Error) {
    return {
      name: value.name,
      message: redactSensitiveLogText(value.message),
      stack: value.stack === undefined ? undefined : redactSensitiveLogText(value.stack),
      cause: redactValue(value.cause, visited),
    };
  }
  if (Array.isArray(value)) return value.map((item) => redactValue(item, visited));
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [key, isSensitiveKey(key) ? MARKER : redactValue(item, visited)]),
  );
}
