import { parseJsonRecord } from "@velmora/shared/utils/parse-json.ts";

export interface KeyValueRow {
  key: string;
  value: string;
}

/** One row for each member, when the text is a JSON record. */
export function parseJsonObjectRows(text: string): KeyValueRow[] | null {
  const record = parseJsonRecord(text);
  if (!record) return null;
  return Object.entries(record).map(([key, value]) => ({
    key,
    value: typeof value === "string" ? value : JSON.stringify(value, null, 2),
  }));
}
