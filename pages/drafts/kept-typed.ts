// Keeps what is typed in a form after the form or the page has closed.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { isSameData } from "../rules/draft-meeting.ts";
import { forgetKeptDraft, keepDraft, readKeptDraft } from "../state/kept-drafts.ts";

export interface Typed<Value> {
  /** The stored value when the person started typing. Undefined if there was none, or if the person wants it back. */
  read?: Value;
  typed: Value;
  /** What was last sent to be stored, if it isn't known whether it was. */
  sent?: Value;
  /** The page that has kept it. */
  page?: string;
}

/** The name of a lock that this page holds as long as it lives. */
const PAGE = crypto.randomUUID();
void globalThis.navigator?.locks?.request(PAGE, () => new Promise(() => {}));

/** Whether the page that has kept this is gone, or has left it. */
export async function isLeftBehind({ page }: Typed<unknown>): Promise<boolean> {
  const { held = [] } = page === PAGE ? {} : ((await globalThis.navigator?.locks?.query()) ?? {});
  return !held.some(({ name }) => name === page);
}

/** The members that may contain keys or passwords. They are only kept until the page is closed. */
export type Secrets<Value> = readonly (keyof Value)[] | "all";

/** `next` is undefined if nothing is left to be saved. */
export function keepTyped<Value>(place: string, next: Typed<Value> | undefined, secrets: Secrets<Value> = []): void {
  const kept = next && { ...next, page: PAGE };
  if (kept) keepDraft(place, kept, withoutSecrets(kept, secrets));
  else forgetKeptDraft(place);
}

/** Returns what may be written to the page's storage. */
function withoutSecrets<Value>(kept: Typed<Value>, secrets: Secrets<Value>): object | null {
  if (secrets === "all") return null;
  if (secrets.length === 0) return kept;
  const open = (value: unknown) =>
    isRecord(value)
      ? Object.fromEntries(Object.entries(value).filter(([key]) => !secrets.includes(key as keyof Value)))
      : value;
  return Object.fromEntries(Object.entries(kept).map(([part, value]) => [part, open(value)]));
}

/** Returns undefined if what was kept equals what was read. `stored` shows what such a value looks like. */
export function findKept<Value>(place: string, stored: Value): Typed<Value> | undefined {
  const kept = readKeptDraft(place) as Partial<Typed<Value>> | null;
  if (!kept) return undefined;
  // Only what wasn't kept at all is taken from `stored`: a member that is missing in one of these values is empty there.
  const known = Object.values<unknown>(kept).flatMap((part) => (isRecord(part) ? Object.keys(part) : []));
  const empty = Object.fromEntries(known.map((key) => [key, undefined]));
  const whole = (value: unknown) =>
    (isRecord(value) && isRecord(stored) ? { ...stored, ...empty, ...value } : value) as Value;
  const [typed, read, sent] = [whole(kept.typed), whole(kept.read), whole(kept.sent)];
  return isAlike(typed, stored) && !isSameData(typed, read) ? { read, typed, sent, page: kept.page } : undefined;
}

/** Whether both have the same structure. A draft from an earlier version of the program may have other fields. */
function isAlike(typed: unknown, stored: unknown): boolean {
  if (!isRecord(stored)) return typeof typed === typeof stored;
  if (!isRecord(typed)) return false;
  return Object.entries(stored).every(
    ([key, value]) => value === undefined || typed[key] === undefined || typeof typed[key] === typeof value,
  );
}
