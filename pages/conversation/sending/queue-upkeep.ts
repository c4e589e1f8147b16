// Keeps the shown queue true to the core's, and goes on with it when the work is free.
import type { QueuedAgentMessage } from "@velmora/shared/types/agent-session.ts";
import { atom, useAtomValue, useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect } from "react";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { type QueuedMessage, readQueuedMessage } from "../../rules/queued-message.ts";
import { batch } from "../../state/batch.ts";
import { sameList } from "../../state/collections.ts";
import { queuedMessagesAtomFamily } from "../../state/composer.ts";
import {
  pendingAskUserRequestsAtom,
  pendingPermissionRequestsAtom,
  pendingPlanApprovalsAtom,
} from "../../state/requests.ts";
import { sessionRunningAtomFamily, stoppedByUserAtom } from "../../state/runs.ts";
import { sessionFamily } from "../../state/session-cells.ts";
import { sessionHistoryAtomFamily } from "../history.ts";
import { readyWork } from "../work.ts";
import { isSubmitting, removeFromQueue, submitMessage } from "./queue.ts";
import { isQueueRestingAtomFamily, letQueueRest } from "./queue-rest.ts";

/** A waiting message may be sent at once: nothing is missing, and the run doesn't wait for the person. */
export const canSendNowAtomFamily = sessionFamily((sessionId) =>
  atom((get) => {
    const { isLoaded, isLoading } = get(sessionHistoryAtomFamily(sessionId));
    const { running } = get(sessionRunningAtomFamily(sessionId));
    return (
      readyWork(get, sessionId) !== undefined &&
      isLoaded &&
      (running || !isLoading) &&
      !get(pendingAskUserRequestsAtom).has(sessionId) &&
      !get(pendingPermissionRequestsAtom).has(sessionId) &&
      !get(pendingPlanApprovalsAtom).has(sessionId)
    );
  }),
);

const canGoOnAtomFamily = sessionFamily((sessionId) =>
  atom((get) => {
    const { running } = get(sessionRunningAtomFamily(sessionId));
    return (
      get(canSendNowAtomFamily(sessionId)) &&
      !running &&
      !get(stoppedByUserAtom).has(sessionId) &&
      !readyWork(get, sessionId)?.isInterrupted &&
      !get(isQueueRestingAtomFamily(sessionId))
    );
  }),
);

/**
 * Normally the core sends the next message by itself. This does so where it could not, for instance because no window
 * was open.
 */
export function useQueueGoesOn(sessionId: string): void {
  const store = useStore();
  const next = useAtomValue(queuedMessagesAtomFamily(sessionId))[0];
  const canGoOn = useAtomValue(canGoOnAtomFamily(sessionId));
  useEffect(() => {
    if (next && canGoOn) void sendNext(store, sessionId, next);
  }, [store, sessionId, next, canGoOn]);
}

async function sendNext(store: Store, sessionId: string, message: QueuedMessage): Promise<void> {
  const work = readyWork(store.get, sessionId);
  if (!work || isSubmitting(message.id)) return;
  try {
    // "after_current": the core may have started this very message meanwhile, and it must not be added to its own run.
    const disposition = await submitMessage(work, message, { dispatch: "after_current" });
    if (disposition === "queued") letQueueRest(store, sessionId);
    else removeFromQueue(store, sessionId, message.id);
  } catch (error) {
    console.error("[AgentView] 自动发送队列消息失败:", error);
    letQueueRest(store, sessionId);
    toast.error("自动发送队列消息失败", { description: getIpcErrorMessage(error, "请稍后再试") });
  }
}

/**
 * Reads the queue from the core. If a message has come back to it, its run has failed to start, and the queue rests.
 */
export async function syncQueue(store: Store, sessionId: string): Promise<void> {
  const queue = queuedMessagesAtomFamily(sessionId);
  const shownBefore = new Set(store.get(queue).map(({ id }) => id));
  let waiting: QueuedAgentMessage[];
  try {
    waiting = await pageBridge.getQueuedAgentMessages(sessionId);
  } catch (error) {
    console.error("[AgentView] 读取队列失败:", error);
    toast.error("排队的消息没能读取", {
      id: `queue-${sessionId}`,
      description: "它们仍然保存在本机。",
      action: { label: "重新读取", onClick: () => void syncQueue(store, sessionId) },
    });
    return;
  }
  batch(store, (get, set) => {
    const shown = get(queue);
    const known = new Map(shown.map((message) => [message.id, message]));
    const held = waiting.flatMap((entry) => {
      const { queueMessageId: id } = entry.input;
      const message = known.get(id);
      // A message that has disappeared from the page during the request was sent or taken back, so it isn't added
      // again.
      return message ? [message] : shownBefore.has(id) ? [] : [readQueuedMessage(entry)];
    });
    const heldIds = new Set(held.map(({ id }) => id));
    const onTheWay = shown.filter(({ id }) => !heldIds.has(id) && (isSubmitting(id) || !shownBefore.has(id)));
    const next = [...held, ...onTheWay];
    if (sameList(next, shown)) return;
    set(queue, next);
    if (held.some(({ id }) => !known.has(id))) letQueueRest({ get, set }, sessionId);
  });
}
