// How a report names its groups: by a value of the records, or by a date's month or year, in whatever way it is written.
import { numberText } from "@velmora/documents/workbook/engine/number-text.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import { CellError, DAYS_TO_1904, type Value } from "@velmora/documents/workbook/values.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { EMPTY, periodStart } from "./summary.ts";

type Form = (days: number, from1904: boolean) => Value;

const asText =
  (code: string): Form =>
  (days, from1904) =>
    numberText(days, code, from1904 ? DAYS_TO_1904 : 0);
const startOf =
  (months: number): Form =>
  (days, from1904) =>
    periodStart(days, months, from1904);

/** Longer periods come first: in January, the beginning of the month is also that of the year. */
const FORMS: readonly Form[] = [
  startOf(12),
  startOf(3),
  startOf(1),
  ...['yyyy"年"', 'yyyy"年"m"月"', 'yyyy"年"mm"月"', 'm"月"', 'mm"月"', 'm"月份"', '[DBNum1]m"月"'].map(asText),
  ...["yyyy-mm", "yyyy-m", "yyyy/mm", "yyyy/m", "yyyy.mm", "yyyy.m", "yyyymm"].map(asText),
  (days, from1904) => Number(asText("yyyy")(days, from1904)),
  (days, from1904) => Number(asText("m")(days, from1904)),
];

/** Reads the name of a record's group. Undefined if the record doesn't say it. */
type Read = (record: number) => Value;

/** Texts are the same in whatever case, as formulas compare them. */
const keyOf = (value: Value) => (value instanceof CellError ? value.code : String(value ?? "").trim()).toLowerCase();
export const groupKey = (names: readonly Value[]) => names.map(keyOf).join("\0");

interface Question {
  workbook: Workbook;
  source: Sheet;
  /** The columns of the records from which a name can come. */
  fields: readonly number[];
  old: readonly number[];
  fresh: readonly number[];
  /** The names of the groups that the report has below each other, and of those beside each other. */
  known: readonly (readonly (readonly Value[])[])[];
  /** Whether the report would count the record if these were the names. */
  isCounted(names: readonly (readonly Value[])[], record: number): boolean;
}

/** So many records of a group are tried. They may be of several months, so a few don't tell whether it is one of months. */
const SAMPLES = 50;

export interface Missing {
  /** The names of new groups, below each other and beside each other. */
  groups: Value[][][];
  /** New records without a name, for which the report has no group. */
  nameless: number[];
}

/**
 * Finds the groups of the new records that a report lacks. Undefined if the names can't be told from the records, or if the
 * report lacked others before, so that it may be a choice.
 */
export function findMissing(question: Question): Missing | undefined {
  const { old, fresh, known, isCounted } = question;
  const keys = known.map((groups) => new Set(groups.map(groupKey)));
  const ways = known.map((groups) => (groups[0] ?? []).map((_, at) => waysToName(question, groups, at)));
  const isKnown = (names: readonly Value[], side: number) => keys[side]!.has(groupKey(names));
  for (const reads of combine(ways.flat())) {
    const namesOf = (record: number) => {
      const names = reads.map((read) => read(record));
      return ways.map(({ length }) => names.splice(0, length));
    };
    const isWhole = old.every((record) =>
      namesOf(record).every((names, side) => names.includes(undefined) || isKnown(names, side)),
    );
    if (!isWhole) continue;
    const groups = new Map<string, { names: Value[][]; records: number[] }>();
    const nameless: number[] = [];
    for (const record of fresh) {
      const names = namesOf(record).map((own) => own.map((name) => name ?? EMPTY));
      if (names.flat().includes(EMPTY)) {
        if (!names.every(isKnown)) nameless.push(record);
        continue;
      }
      const key = groupKey(names.flat());
      const group = groups.get(key) ?? { names, records: [] };
      groups.set(key, group);
      group.records.push(record);
    }
    const all = [...groups.values()];
    if (all.every(({ names, records }) => samplesOf(records).every((record) => isCounted(names, record))))
      return {
        groups: known.map((_, side) =>
          distinct(
            all.map(({ names }) => names[side]!),
            keys[side]!,
          ),
        ),
        nameless,
      };
  }
  return undefined;
}

function samplesOf(records: readonly number[]): readonly number[] {
  const step = Math.ceil(records.length / SAMPLES);
  return records.filter((_, at) => at % step === 0 || at === records.length - 1);
}

function distinct(groups: readonly Value[][], known: ReadonlySet<string>): Value[][] {
  const found = new Map(groups.map((names) => [groupKey(names), names]));
  return [...found].flatMap(([key, names]) => (known.has(key) ? [] : [names]));
}

/** The ways to read a name from the records by which all old ones are in the report. */
function waysToName(
  { workbook, source, fields, old }: Question,
  groups: readonly (readonly Value[])[],
  index: number,
): Read[] {
  const names = new Set(groups.map((group) => keyOf(group[index])));
  return fields.flatMap((field) => {
    const cellOf = (record: number) => source.cell(record, field);
    const plain: Read = (record) => {
      const value = workbook.value(cellOf(record));
      return value === "" ? undefined : value;
    };
    const ways = FORMS.map(
      (form): Read =>
        (record) => {
          const value = plain(record);
          return typeof value === "number" && workbook.isDate(cellOf(record))
            ? form(value, workbook.from1904)
            : undefined;
        },
    );
    // Otherwise all records would seem to belong to the group of those without a name.
    const isFilled = (read: Read) => old.some((record) => read(record) !== undefined);
    const isKnown = (read: Read) =>
      old.every((record) => plain(record) === undefined || names.has(keyOf(read(record) ?? EMPTY)));
    return [...ways, plain].filter((read) => isFilled(read) && isKnown(read));
  });
}

function combine(ways: readonly Read[][]): Read[][] {
  return ways.reduce<Read[][]>((all, some) => all.flatMap((reads) => some.map((read) => [...reads, read])), [[]]);
}
