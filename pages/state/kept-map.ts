// Cells of texts that wait to be sent, such as what stands in a composer. They outlast the page, like what is typed in
// a form.
import type { PrimitiveAtom } from "jotai";
import { isPlainRecord, lazyAtom } from "./cells.ts";
import { forgetKeptDraft, keepDraft, readKeptDraft } from "./kept-drafts.ts";

const SAVE_EVERY_MS = 2000;
/** Older entries are dropped. */
const MOST_ENTRIES = 100;

/** A cell whose entries are stored, as far as `isWorthIt` says so. `forNextPage` leaves out what only this page can use. */
export function keptMapAtom<Value>(
  place: string,
  isWorthIt: (value: unknown) => value is Value,
  forNextPage = (value: Value) => value,
): PrimitiveAtom<Map<string, Value>> {
  let unsaved: Map<string, Value> | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const save = () => {
    clearTimeout(timer);
    timer = undefined;
    if (!unsaved) return;
    const entries = [...unsaved].filter(([, value]) => isWorthIt(value)).slice(-MOST_ENTRIES);
    unsaved = undefined;
    const stored = entries.map(([id, value]) => [id, forNextPage(value)]);
    if (stored.length > 0) keepDraft(place, Object.fromEntries(stored));
    else forgetKeptDraft(place);
  };
  globalThis.addEventListener?.("pagehide", save);
  return lazyAtom(
    () => {
      const kept = readKeptDraft(place);
      const entries = Object.entries(isPlainRecord(kept) ? kept : {});
      return new Map(entries.filter((entry): entry is [string, Value] => isWorthIt(entry[1])));
    },
    (map) => {
      if (!globalThis.localStorage) return;
      unsaved = map;
      timer ??= setTimeout(save, SAVE_EVERY_MS);
    },
  );
}

export const isText = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";
