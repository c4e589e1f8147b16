import type { PrimitiveAtom } from "jotai";
import { useStore } from "jotai";
import { useRef, useState } from "react";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { removeRequest } from "../../state/requests.ts";
import { stopSessionRun } from "../controls/stop-run.ts";
import { syncWithCore } from "../sending/sync-with-core.ts";

interface ResponseOptions<Request> {
  sessionId: string;
  /** The cell that contains the request while it is waiting. */
  cell: PrimitiveAtom<Map<string, Request[]>>;
  /** Written before the error in the log. */
  logLabel: string;
}

/** Sends an answer only once. The request is shown until the core has accepted the answer. */
export function useResponse<Request extends { requestId: string }>(options: ResponseOptions<Request>) {
  const { sessionId, cell, logLabel } = options;
  const store = useStore();
  const [isSubmitting, setIsSubmitting] = useState(false);
  // There may be a click and a key before the page is rendered again.
  const isBusy = useRef(false);

  const during = async (step: () => Promise<void>) => {
    if (isBusy.current) return;
    isBusy.current = true;
    setIsSubmitting(true);
    await step();
    isBusy.current = false;
    setIsSubmitting(false);
  };
  const respond = (requestId: string, send: () => Promise<unknown>) =>
    during(async () => {
      try {
        await send();
        removeRequest(store.set, cell, requestId);
      } catch (error) {
        console.error(logLabel, error);
        toast.error("回应没有送达，请再试一次", { description: getIpcErrorMessage(error, "") });
        await syncWithCore(store, sessionId);
      }
    });
  /** Stops the run instead of answering. */
  const stop = () =>
    during(async () => {
      await stopSessionRun(store, sessionId);
      await syncWithCore(store, sessionId);
    });
  return { isSubmitting, respond, stop };
}
