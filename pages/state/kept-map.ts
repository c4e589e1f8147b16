// Cells for text that hasn't been sent yet, for example in a composer. It is kept after the page is closed, like text
// in forms.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import type { PrimitiveAtom } from "jotai";
import { lazyAtom } from "./cells.ts";
import { forgetKeptDraft, keepDraft, readKeptDraft } from "./kept-drafts.ts";

const SAVE_EVERY_MS = 2000;
/** Older entries are removed. */
const MOST_ENTRIES = 100;

/** Creates a cell whose valid entries are stored. `forNextPage` removes what only the current page can use. */
export function keptMapAtom<Value>(
  place: string,
  isValid: (value: unknown) => value is Value,
  forNextPage = (value: Value) => value,
): PrimitiveAtom<Map<string, Value>> {
  let unsaved: Map<string, Value> | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const save = () => {
    clearTimeout(timer);
    timer = undefined;
    if (!unsaved) return;
    const entries = [...unsaved].filter(([, value]) => isValid(value)).slice(-MOST_ENTRIES);
    unsaved = undefined;
    const stored = entries.map(([id, value]) => [id, forNextPage(value)]);
    if (stored.length > 0) keepDraft(place, Object.fromEntries(stored));
    else forgetKeptDraft(place);
  };
  globalThis.addEventListener?.("pagehide", save);
  return lazyAtom(
    () => {
      const kept = readKeptDraft(place);
      const entries = Object.entries(isRecord(kept) ? kept : {});
      return new Map(entries.filter((entry): entry is [string, Value] => isValid(entry[1])));
    },
    (map) => {
      if (!globalThis.localStorage) return;
      unsaved = map;
      timer ??= setTimeout(save, SAVE_EVERY_MS);
    },
  );
}

export const isText = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";
