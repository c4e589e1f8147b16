// What is left of a list of records when its file is damaged and has no copy.
import { isRecord } from "@velmora/shared/utils/is-record.ts";

/** The records that are whole, in their order. */
export function findWholeRecords<Stored>(damaged: string, isWhole: (record: unknown) => boolean): Stored[] {
  const stored = parse(damaged);
  const records: unknown[] = isRecord(stored)
    ? (Object.values(stored).find(Array.isArray) ?? [])
    : // Lists are written with this indent, and no text inside a record holds a line break.
      [...damaged.matchAll(/^ {4}\{$.*?^ {4}\}/gms)].map(([record]) => parse(record));
  return records.filter(isWhole) as Stored[];
}

/** The same as a list of its own, or nothing when no record is whole. */
export function rebuildList<Stored, Index>(
  damaged: string,
  isWhole: (record: unknown) => boolean,
  toIndex: (records: Stored[]) => Index,
): Index | null {
  const whole = findWholeRecords<Stored>(damaged, isWhole);
  return whole.length > 0 ? toIndex(whole) : null;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
