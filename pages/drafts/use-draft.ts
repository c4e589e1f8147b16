// Keeps what is typed in a form until it is saved. While there are changes, the dialog around the form can only be
// closed with a button. If the form or the page closes anyway, the text is restored when the form is opened again.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import { forgetKeptDraft, keepDraft, readKeptDraft } from "../state/kept-drafts.ts";
import { useStaysOpen } from "../ui/stays-open.ts";
import { saveTyped, type TypedSave } from "./save-typed.ts";

interface Typed<Value> {
  /** The stored value when the person started typing. Undefined if it was deleted and the person wants it back. */
  read?: Value;
  typed: Value;
}

export interface Draft<Value> {
  /** The current value of the form. */
  value: Value;
  isTyped: boolean;
  /** Whether the changes come from an earlier opening of the form. */
  isRestored: boolean;
  change(value: Value): void;
  /** Returns the current state. Also works after the form has changed or closed. */
  latest(): Typed<Value>;
  /** Called if the person has chosen their text instead of the stored one. */
  rebase(read: Value | undefined): void;
  /** Removes the draft, because it was saved or discarded. */
  end(): void;
}

/**
 * `place` identifies the form and its subject. Without changes, the form shows `stored`, which must be plain data.
 * `secrets` are the fields that may contain keys or passwords. They are only kept until the page is closed.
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
      // The form may be closed shortly before it is informed that the save has succeeded.
      setTimeout(() => newest.current && showKeptNotice());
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
  /** Saves the draft again after the person has chosen it. */
  again(): void;
}

/** Returns true if the draft was saved. It is kept while the person has to choose between two versions. */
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

export function showKeptNotice(): void {
  toast.info("没有保存的内容留着，下次打开时还在", { id: "kept-draft" });
}

/** The props of a form field for this text. */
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

/** Whether both have the same structure. A draft from an earlier version of the program may have other fields. */
function isAlike(typed: unknown, stored: unknown): boolean {
  if (!isRecord(stored)) return typeof typed === typeof stored;
  if (!isRecord(typed)) return false;
  return Object.entries(stored).every(([key, value]) => value === undefined || typeof typed[key] === typeof value);
}
