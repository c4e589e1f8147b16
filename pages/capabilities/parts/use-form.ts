// What the forms in dialogs share.
import { type FormEvent, useState } from "react";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { useBusy } from "./use-busy.ts";

/** `error` is the core's sentence of the last failed save, or else `fallback`. */
export function useSubmit(fallback: string, save: () => Promise<unknown>) {
  const [busy, run] = useBusy();
  const [error, setError] = useState("");
  const submit = (event?: FormEvent) => {
    event?.preventDefault();
    setError("");
    run(save).catch((failure) => setError(getIpcErrorMessage(failure, fallback)));
  };
  return { busy, error, submit };
}
