// Keeps what is typed in a form until it is saved. While there are changes, the dialog around the form can only be
// closed with a button. If the form or the page closes anyway, the text is restored when the form is opened again.
import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import { isSameData } from "../rules/draft-meeting.ts";
import { useStaysOpen } from "../ui/stays-open.ts";
import { findKept, keepTyped, type Secrets, type Typed } from "./kept-typed.ts";
import { saveTyped, type TypedSave } from "./save-typed.ts";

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

/** `place` identifies the form and its subject. Without changes, the form shows `stored`, which must be plain data. */
export function useDraft<Value>(
  place: string,
  stored: Value,
  { secrets }: { secrets?: Secrets<Value> } = {},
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
    keepTyped(place, next, secrets);
    if (!next) setRestored(false);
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
