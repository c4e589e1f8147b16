// The kinds of a stored record's fields. Types check nothing at run time, and one object in the place of a text is enough to
// break every window that shows the record. A field without a value, and one that is not listed, passes.
import { isRecord } from "@velmora/shared/utils/is-record.ts";

const KINDS = {
  text: (value: unknown) => typeof value === "string",
  number: Number.isFinite,
  flag: (value: unknown) => typeof value === "boolean",
  texts: (value: unknown) => Array.isArray(value) && value.every((entry) => typeof entry === "string"),
  record: isRecord,
};

export interface RecordFields<Stored> {
  /** Before a write. */
  assert(changes: Partial<Stored>): void;
  /** After a read. The record itself when all its fields are sound. */
  dropBad<Read extends Partial<Stored>>(record: Read): Read;
}

/** `name` is what messages call the record. */
export function defineFields<Stored extends object>(
  name: string,
  fields: { [Kind in keyof typeof KINDS]?: readonly (keyof Stored & string)[] },
): RecordFields<Stored> {
  const checks = new Map<string, (value: unknown) => boolean>();
  for (const [kind, names] of Object.entries(fields)) {
    for (const field of names) checks.set(field, KINDS[kind as keyof typeof KINDS]);
  }
  const findBad = (record: object) =>
    Object.entries(record).flatMap(([field, value]) =>
      value === undefined || value === null || checks.get(field)?.(value) !== false ? [] : [field],
    );
  return {
    assert(changes) {
      const bad = isRecord(changes) ? findBad(changes) : ["*"];
      if (bad.length > 0) throw new Error(`${name}内容无效: ${bad.join(", ")}`);
    },
    dropBad(record) {
      const bad = findBad(record);
      if (bad.length === 0) return record;
      console.warn(`[数据恢复] 已忽略${name}中类型不对的字段: ${bad.join(", ")}`);
      return Object.fromEntries(Object.entries(record).filter(([field]) => !bad.includes(field))) as typeof record;
    },
  };
}
