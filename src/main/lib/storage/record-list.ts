// A file that holds one list of records. What every operation relies on in a record is said once, as a schema: a file
// with a record that lacks it counts as damaged. Of a damaged file without a copy, the records that are whole are kept.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseJson } from "@velmora/shared/utils/parse-json.ts";
import * as z from "zod";

/** `member` is the list's name in the file. */
export function defineRecordList<Stored>(member: string, record: z.ZodType) {
  const file = z.looseObject({ [member]: z.array(record) });
  /** In their order. */
  const findWhole = (damaged: string) =>
    findRecords(damaged).filter((found) => record.safeParse(found).success) as Stored[];
  return {
    accepts: (value: unknown) => file.safeParse(value).success,
    findWhole,
    /** Makes the file anew, unless no record is whole. */
    rebuildWith:
      <Index>(toIndex: (records: Stored[]) => Index) =>
      (damaged: string): Index | null => {
        const whole = findWhole(damaged);
        return whole.length > 0 ? toIndex(whole) : null;
      },
  };
}

function findRecords(damaged: string): unknown[] {
  const stored = parseJson(damaged);
  if (isRecord(stored)) return Object.values(stored).find(Array.isArray) ?? [];
  // Lists are written with this indent, and no text inside a record holds a line break.
  return [...damaged.matchAll(/^ {4}\{$.*?^ {4}\}/gms)].map(([record]) => parseJson(record));
}
