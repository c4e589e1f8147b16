// Keeps secrets out of logs and error records. What a secret looks like stands in `secrets.ts`.
import { mayNameSecret, REDACTED, redactSecrets } from "./secrets.ts";

export const redactSensitiveLogText = (text: string): string => redactSecrets(text);

/** Also true for numbers of tokens, which are no loss. */
const isSensitiveKey = (key: string) => mayNameSecret(key) || /token/i.test(key);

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
    Object.entries(value).map(([key, item]) => [key, isSensitiveKey(key) ? REDACTED : redactValue(item, visited)]),
  );
}
