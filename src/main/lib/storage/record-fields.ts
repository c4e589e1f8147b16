// Checks the fields of stored records. TypeScript's types aren't checked at run time, and a single object instead of a
// text can break every window that shows the record. Missing and unknown fields are accepted.
import { isRecord } from "@velmora/shared/utils/is-record.ts";

const KINDS = {
  text: (value: unknown) => typeof value === "string",
  number: Number.isFinite,
  flag: (value: unknown) => typeof value === "boolean",
  texts: (value: unknown) => Array.isArray(value) && value.every((entry) => typeof entry === "string"),
  record: isRecord,
  records: (value: unknown) => Array.isArray(value) && value.every(isRecord),
  any: () => true,
};

type Kind = keyof typeof KINDS;
/** A value that none of the kinds describes, such as a list of numbers, gives `never`: it needs a new kind first. */
type KindOf<Value> = [Value] extends [string]
  ? "text"
  : [Value] extends [number]
    ? "number"
    : [Value] extends [boolean]
      ? "flag"
      : [Value] extends [readonly (infer Item)[]]
        ? KindOfList<KindOf<Item>>
        : [Value] extends [object]
          ? "record"
          : never;
type KindOfList<ItemKind> = ItemKind extends "text" | "record" ? `${ItemKind}s` : never;

/** The kind of each field. The type check names a field that is missing here. */
export type FieldKinds<Stored> = {
  [Field in keyof Stored]-?: unknown extends Stored[Field] ? "any" : KindOf<NonNullable<Stored[Field]>>;
};

export interface RecordFields<Stored> {
  /** For changes before they are written. Throws if a field is wrong. */
  assert(changes: Partial<Stored>): void;
  /** For records after they were read. Removes wrong fields; if there are none, returns the record itself. */
  dropBad<Read extends Partial<Stored>>(record: Read): Read;
}

/** `name` stands for the record in error messages. */
export function defineFields<Stored extends object>(name: string, kinds: FieldKinds<Stored>): RecordFields<Stored> {
  const checks = new Map(Object.entries<Kind>(kinds).map(([field, kind]) => [field, KINDS[kind]]));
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
