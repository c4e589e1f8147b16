// Removes secrets from everything in an issue report. What a secret looks like stands in `secrets.ts`.
import { mayNameSecret, REDACTED, redactSecrets } from "@velmora/shared/utils/secrets.ts";

export const redactReportText = (text: string): string => redactSecrets(text);

/**
 * Returns a copy. Call it before converting the value to JSON: there, a key at the beginning of a line would follow the
 * "n" of "\n", and not be recognised.
 */
export function redactReportValue(value: unknown): unknown {
  if (typeof value === "string") return redactReportText(value);
  if (Array.isArray(value)) return value.map(redactReportValue);
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, mayNameSecret(name) ? REDACTED : redactReportValue(member)]),
  );
}
