// Runs actions that take a while, one at a time.
import { useCallback, useRef, useState } from "react";
import { getIpcErrorMessage } from "../rules/errors.ts";

type Run = (action: () => Promise<unknown>) => Promise<void>;

/** `run` ignores an action while another one is running. */
export function useBusy(): [busy: boolean, run: Run] {
  const [busy, setBusy] = useState(false);
  const isRunning = useRef(false);
  const run = useCallback(async (action: () => Promise<unknown>) => {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    try {
      await action();
    } finally {
      isRunning.current = false;
      setBusy(false);
    }
  }, []);
  return [busy, run];
}

/**
 * Like `useBusy`, but also stores the last error for the page. Without `fallback`, the text of every error is shown.
 */
export function useRequests(fallback?: string) {
  const [isBusy, run] = useBusy();
  const [error, setError] = useState("");
  const send: Run = (request) =>
    run(async () => {
      setError("");
      try {
        await request();
      } catch (failure) {
        setError(getIpcErrorMessage(failure, fallback ?? String(failure)));
      }
    });
  return { isBusy, error, setError, send };
}
