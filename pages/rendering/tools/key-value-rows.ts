import { parseJsonRecord } from "@velmora/shared/utils/parse-json.ts";

export interface KeyValueRow {
  key: string;
  value: string;
}

/** Returns a row for each member of a JSON object, or null if the text isn't one. */
export function parseJsonObjectRows(text: string): KeyValueRow[] | null {
  const record = parseJsonRecord(text);
  if (!record) return null;
  return Object.entries(record).map(([key, value]) => ({
    key,
    value: typeof value === "string" ? value : JSON.stringify(value, null, 2),
  }));
}
