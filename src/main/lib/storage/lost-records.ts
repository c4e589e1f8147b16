// What is left of a list of records when its file is damaged and has no copy.
import { isRecord } from "@velmora/shared/utils/is-record.ts";

/** The records that are whole, in their order. Whoever takes them checks each. */
export function findWholeRecords(damaged: string): unknown[] {
  const stored = parse(damaged);
  if (isRecord(stored)) return Object.values(stored).find(Array.isArray) ?? [];
  // Lists are written with this indent, and no text inside a record holds a line break.
  return [...damaged.matchAll(/^ {4}\{$.*?^ {4}\}/gms)].flatMap(([record]) => parse(record) ?? []);
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
