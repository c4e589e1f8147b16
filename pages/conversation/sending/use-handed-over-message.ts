import { useAtomValue, useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect } from "react";
import { toast } from "sonner";
import { pendingAutoSendAtomFamily } from "../../shell/state/composer.ts";
import { sessionRunningAtomFamily } from "../../shell/state/run-state.ts";
import { sessionHistoryAtomFamily } from "../history.ts";
import { workAtomFamily } from "../work.ts";
import { returnToComposer } from "./composer-content.ts";
import { startRun } from "./start-run.ts";

/** Sends the message that another page has handed over, as soon as the work is ready for it. */
export function useHandedOverMessage(sessionId: string): void {
  const store = useStore();
  const isWaiting = useAtomValue(pendingAutoSendAtomFamily(sessionId)) !== null;
  const { channelId, isReadOnly } = useAtomValue(workAtomFamily(sessionId));
  const { running } = useAtomValue(sessionRunningAtomFamily(sessionId));
  const { isLoaded } = useAtomValue(sessionHistoryAtomFamily(sessionId));
  const isReady = isWaiting && isLoaded && channelId !== undefined && !isReadOnly && !running;
  useEffect(() => {
    if (isReady) void sendHandedOverMessage(store, sessionId);
  }, [isReady, store, sessionId]);
}

async function sendHandedOverMessage(store: Store, sessionId: string): Promise<void> {
  const cell = pendingAutoSendAtomFamily(sessionId);
  const handedOver = store.get(cell);
  const work = store.get(workAtomFamily(sessionId));
  const { channelId } = work;
  if (!handedOver || !channelId) return;
  store.set(cell, null);
  const { message, additionalDirectories = [] } = handedOver;
  const outcome = await startRun(
    store,
    { ...work, channelId },
    {
      userMessage: message,
      rawUserMessage: message,
      ...(additionalDirectories.length > 0 && { additionalDirectories }),
    },
  );
  if (outcome.isTaken) return;
  returnToComposer(store, sessionId, { text: message });
  toast.error("消息未发送，请稍后重试", { description: outcome.reason });
}
