import type { PersonalRequest } from "@velmora/shared/channels/personal.ts";
import type { PersonalMemoryState } from "@velmora/shared/types/personal.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { useCallback, useEffect, useRef, useState } from "react";
import { askAccount } from "../account/ask-account.ts";

export type PersonalMemory = ReturnType<typeof usePersonalMemory>;

/** Loads the account's memory initially and whenever the window gets the focus. */
export function usePersonalMemory() {
  const [state, setState] = useState<PersonalMemoryState>();
  const [busy, setBusy] = useState(true);
  const [error, setError] = useState("");
  /** Counts the requests, so that a slow response can't overwrite a later change. */
  const newest = useRef(0);

  /** Returns whether it succeeded. During a `quiet` request, nothing is disabled, because the person may be typing. */
  const send = useCallback(async (request: PersonalRequest, quiet = false): Promise<boolean> => {
    const number = ++newest.current;
    if (!quiet) setBusy(true);
    setError("");
    try {
      const { memory } = await askAccount(request, "操作未完成，请重试");
      if (memory && (!quiet || number === newest.current)) setState(memory);
      return true;
    } catch (failure) {
      setError(errorMessage(failure, "读取个人记忆失败"));
      return false;
    } finally {
      if (!quiet) setBusy(false);
    }
  }, []);

  useEffect(() => void send({ action: "memory" }), [send]);
  useEffect(() => {
    if (busy) return;
    const reload = () => void send({ action: "memory" }, true);
    window.addEventListener("focus", reload);
    return () => window.removeEventListener("focus", reload);
  }, [busy, send]);

  return { state, busy, error, setError, send };
}
