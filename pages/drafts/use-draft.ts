// The one way for what is typed in a form and not saved yet. The dialog around the form closes only by a button then, and what
// is left unsaved, however the form or the page has closed, is there again when the form is opened the next time.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import { forgetKeptDraft, keepDraft, readKeptDraft } from "../state/kept-drafts.ts";
import { useStaysOpen } from "../ui/stays-open.ts";
import { saveTyped, type TypedSave } from "./save-typed.ts";

interface Typed<Value> {
  /** What was stored when the first letter was typed. Nothing when that is gone, and the person wants it back. */
  read?: Value;
  typed: Value;
}

export interface Draft<Value> {
  /** What the form shows. */
  value: Value;
  isTyped: boolean;
  /** It comes from an earlier opening of the form. */
  isRestored: boolean;
  change(value: Value): void;
  /** Also for what goes on after the form has changed or closed. */
  latest(): Typed<Value>;
  /** The person has chosen their text over what is stored now. */
  rebase(read: Value | undefined): void;
  /** It is saved, or the person doesn't want it any more. */
  end(): void;
}

/**
 * `place` names the form and what it is about. Without changes the form follows `stored`, which is plain data. Fields that may hold
 * keys or passwords are secrets: they are kept only as long as the page is open.
 */
export function useDraft<Value>(
  place: string,
  stored: Value,
  { secrets = [] }: DraftOptions<Value> = {},
): Draft<Value> {
  const [draft, setDraft] = useState(() => findKept(place, stored));
  const [isRestored, setRestored] = useState(draft !== undefined);
  const newest = useRef(draft);
  useStaysOpen(draft !== undefined);
  useEffect(
    () => () => {
      // The owner may close the form a moment before the form hears that it is saved.
      setTimeout(() => newest.current && tellKept());
    },
    [],
  );
  const latest = () => newest.current ?? { read: stored, typed: stored };
  const set = (next: Typed<Value> | undefined) => {
    newest.current = next;
    setDraft(next);
    if (next) return keepDraft(place, next, secrets === "all" ? null : withoutKeys(next, secrets));
    forgetKeptDraft(place);
    setRestored(false);
  };
  return {
    value: draft ? draft.typed : stored,
    isTyped: draft !== undefined,
    isRestored,
    latest,
    change(typed) {
      const { read } = latest();
      set(isSameData(typed, read) ? undefined : { read, typed });
    },
    rebase: (read) => set({ read, typed: latest().typed }),
    end: () => set(undefined),
  };
}

interface DraftOptions<Value> {
  secrets?: readonly (keyof Value)[] | "all";
}

interface DraftSave<Value> extends Pick<TypedSave<Value>, "id" | "name" | "write" | "load"> {
  /** Saves the draft once more, since the person has chosen it. */
  again(): void;
}

/** True when the draft is saved. It stays as long as the person has to choose between two versions. */
export async function saveDraft<Value>(draft: Draft<Value>, { again, ...save }: DraftSave<Value>): Promise<boolean> {
  const stored = await saveTyped({
    ...save,
    ...draft.latest(),
    isSame: isSameData,
    keepMine(now) {
      draft.rebase(now);
      again();
    },
    takeTheirs: draft.end,
  });
  if (stored !== undefined) draft.end();
  return stored !== undefined;
}

export function tellKept(): void {
  toast.info("没有保存的内容留着，下次打开时还在", { id: "kept-draft" });
}

/** For the field of a form that holds this text. */
export function bindText<Value extends object, Key extends keyof Value>(
  { value, change }: Draft<Value>,
  key: Value[Key] extends string ? Key : never,
) {
  return {
    value: value[key] as string,
    onChange: ({ target }: { target: { value: string } }) => change({ ...value, [key]: target.value }),
  };
}

export const isSameData = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

function withoutKeys<Value>({ read, typed }: Typed<Value>, keys: readonly unknown[]): Partial<Typed<unknown>> {
  const open = (value: unknown) =>
    isRecord(value) ? Object.fromEntries(Object.entries(value).filter(([key]) => !keys.includes(key))) : value;
  return { read: open(read), typed: open(typed) };
}

function findKept<Value>(place: string, stored: Value): Typed<Value> | undefined {
  const kept = readKeptDraft(place) as Partial<Typed<Value>> | null;
  if (!kept) return undefined;
  const whole = (value: unknown) => (isRecord(value) && isRecord(stored) ? { ...stored, ...value } : value) as Value;
  const typed = whole(kept.typed);
  const read = whole(kept.read);
  return isAlike(typed, stored) && !isSameData(typed, read) ? { read, typed } : undefined;
}

/** A draft of an earlier version of the program may have other fields. */
function isAlike(typed: unknown, stored: unknown): boolean {
  if (!isRecord(stored)) return typeof typed === typeof stored;
  if (!isRecord(typed)) return false;
  return Object.entries(stored).every(([key, value]) => value === undefined || typeof typed[key] === typeof value);
}
