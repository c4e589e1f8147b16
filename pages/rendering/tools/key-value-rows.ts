import { isRecord } from "@velmora/shared/utils/is-record.ts";

export interface KeyValueRow {
  key: string;
  value: string;
}

/** One row for each member, when the text is a JSON record. */
export function parseJsonObjectRows(text: string): KeyValueRow[] | null {
  try {
    const record: unknown = JSON.parse(text);
    if (!isRecord(record)) return null;
    return Object.entries(record).map(([key, value]) => ({
      key,
      value: typeof value === "string" ? value : JSON.stringify(value, null, 2),
    }));
  } catch {
    return null;
  }
}
