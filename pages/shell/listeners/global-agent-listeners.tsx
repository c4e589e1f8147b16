import { useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect } from "react";
import { pruneRecentChanges } from "../../rules/file-changes.ts";
import { recentlyChangedFilesAtom } from "../../state/files.ts";
import { keepPreviewsUpToDate } from "../../state/preview-refresh.ts";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";
import { createStreamEventCoalescer } from "./coalescer.ts";
import { createListenerContext } from "./listener-context.ts";
import { followBrowserNotice } from "./reminders.ts";
import { handleQueueChanged, handleQueuedMessageStarted, handleStreamComplete, handleStreamError } from "./run-end.ts";
import { loadCurrentState } from "./start-loads.ts";
import { dispatchStreamEvent } from "./stream-dispatcher.ts";
import { followWaits } from "./waiting-time.ts";

const PRUNE_INTERVAL = 15_000;

/** Receives the events of all sessions, regardless of what the window shows. */
export function GlobalAgentListeners() {
  const store = useStore();
  useEffect(() => installAgentListeners(store), [store]);
  return null;
}

export function installAgentListeners(store: Store): () => void {
  const context = createListenerContext(store);
  const coalescer = createStreamEventCoalescer({ dispatch: (event) => dispatchStreamEvent(context, event) });
  const unsubscribers = [
    followWaits(store),
    keepPreviewsUpToDate(store, () => store.get(currentAgentSessionIdAtom)),
    pageBridge.onAgentQueueChanged((...change) => handleQueueChanged(context, ...change)),
    pageBridge.onAgentQueuedMessageStatus((status) => handleQueuedMessageStarted(context, status)),
    pageBridge.onAgentStreamEvent((event) => coalescer.push(event)),
    pageBridge.onAgentStreamComplete((completion) => {
      if (handleStreamComplete(context, completion)) coalescer.clear(completion.sessionId);
    }),
    pageBridge.onAgentStreamError((failure) => handleStreamError(context, failure)),
    pageBridge.onAgentBrowserStateChanged((change) => followBrowserNotice(context, change)),
  ];
  const prune = setInterval(() => {
    store.set(recentlyChangedFilesAtom, (recent) => pruneRecentChanges(recent, Date.now()));
  }, PRUNE_INTERVAL);
  void loadCurrentState(context, coalescer.flush);

  return () => {
    for (const unsubscribe of unsubscribers) unsubscribe();
    clearInterval(prune);
    coalescer.dispose();
  };
}
