// What the forms in dialogs share.
import { type FormEvent, useState } from "react";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { useBusy } from "./use-busy.ts";

/** The texts of a form, and what ties a field to one of them. */
export function useTexts<Key extends string>(initial: Record<Key, string>) {
  const [texts, setTexts] = useState(initial);
  const bind = (key: Key) => ({
    value: texts[key],
    onChange: ({ target: { value } }: { target: { value: string } }) => setTexts((old) => ({ ...old, [key]: value })),
  });
  return [texts, bind] as const;
}

/** Marks a form as a draft, which its dialog keeps, once anything in it has changed. */
export function useDraftMark(content: unknown) {
  const now = JSON.stringify(content);
  const [untouched] = useState(now);
  return { "data-draft": now !== untouched || undefined };
}

/** `error` is the core's sentence of the last failed save, or else `fallback`. */
export function useSubmit(fallback: string, save: () => Promise<unknown>) {
  const [busy, run] = useBusy();
  const [error, setError] = useState("");
  const submit = (event: FormEvent) => {
    event.preventDefault();
    setError("");
    run(save).catch((failure) => setError(getIpcErrorMessage(failure, fallback)));
  };
  return { busy, error, submit };
}
