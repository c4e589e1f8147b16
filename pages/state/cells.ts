// Functions for creating shared cells. The value of a cell with a map, set or list is always replaced and never changed
// in place. If nothing changes, the same object is written again, so that nothing is rendered.
import { type Atom, atom, type Getter, type WritableAtom } from "jotai";

export type Update<Value> = Value | ((previous: Value) => Value);

export function applyUpdate<Value>(previous: Value, update: Update<Value>): Value {
  return typeof update === "function" ? (update as (previous: Value) => Value)(previous) : update;
}

/** Creates a derived cell that keeps its previous value if the new one is equal. */
export function steadyAtom<Value>(read: (get: Getter) => Value, same: (a: Value, b: Value) => boolean): Atom<Value> {
  let last: { value: Value } | undefined;
  return atom((get) => {
    const value = read(get);
    if (last && same(last.value, value)) return last.value;
    last = { value };
    return value;
  });
}

/** Creates a cell that reads its initial value when it is first used, and passes new values to `write`. */
export function lazyAtom<Value>(
  read: () => Value,
  write: (value: Value) => void,
): WritableAtom<Value, [Update<Value>], void> {
  const first = atom(read);
  const written = atom<{ value: Value } | null>(null);
  const current = atom((get) => (get(written) ?? { value: get(first) }).value);
  return atom(
    (get) => get(current),
    (get, set, update: Update<Value>) => {
      const value = applyUpdate(get(current), update);
      if (get(written) && Object.is(value, get(current))) return;
      set(written, { value });
      write(value);
    },
  );
}

/** "window" keeps the value until the window is closed, even if it is reloaded. "profile" keeps it permanently. */
type Kept = "window" | "profile";

/** Creates a cell whose value is also kept in the page's storage, as JSON. A new store reads it from there. */
export function storedAtom<Value>(
  key: string,
  initial: Value,
  isValid: (value: unknown) => value is Value,
  kept: Kept = "profile",
) {
  return lazyAtom(
    () => readStored(key, initial, isValid, kept),
    (value) => writeStored(key, value, kept),
  );
}

function storageFor(kept: Kept): Storage | undefined {
  return kept === "window" ? globalThis.sessionStorage : globalThis.localStorage;
}

function readStored<Value>(
  key: string,
  initial: Value,
  isValid: (value: unknown) => value is Value,
  kept: Kept,
): Value {
  try {
    const text = storageFor(kept)?.getItem(key);
    const value: unknown = text ? JSON.parse(text) : initial;
    return isValid(value) ? value : initial;
  } catch {
    // The storage may be disabled, or contain a value from an older version.
    return initial;
  }
}

function writeStored(key: string, value: unknown, kept: Kept): void {
  try {
    storageFor(kept)?.setItem(key, JSON.stringify(value));
  } catch (error) {
    console.warn(`[页面存储] 无法保存 ${key}:`, error);
  }
}

export const isBoolean = (value: unknown): value is boolean => typeof value === "boolean";

export function isNumberBetween(low: number, high: number) {
  return (value: unknown): value is number => typeof value === "number" && value >= low && value <= high;
}

export function isOneOf<Value>(...values: Value[]) {
  return (value: unknown): value is Value => (values as unknown[]).includes(value);
}

export function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((item) => typeof item === "string");
}
