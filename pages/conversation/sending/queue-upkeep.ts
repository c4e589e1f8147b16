// Shows the core's queue, and sends the next message when the session is free.
import type { QueuedAgentMessage } from "@velmora/shared/types/agent-session.ts";
import { atom, type Setter, useAtomValue, useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect } from "react";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { type QueuedMessage, readQueuedMessage } from "../../rules/queued-message.ts";
import { queuedMessagesAtomFamily } from "../../state/composer.ts";
import {
  pendingAskUserRequestsAtom,
  pendingPermissionRequestsAtom,
  pendingPlanApprovalsAtom,
} from "../../state/requests.ts";
import { sessionRunningAtomFamily, stoppedByUserAtom } from "../../state/runs.ts";
import { sessionFamily } from "../../state/session-cells.ts";
import { sessionHistoryAtomFamily } from "../history.ts";
import { readySession } from "../session.ts";
import { submitMessage } from "./queue.ts";
import { isQueuePausedAtomFamily, pauseQueue } from "./queue-pause.ts";

/**
 * Whether a waiting message can be sent now: the session is ready, and its run is neither paused nor waiting for the
 * person.
 */
export const canSendNowAtomFamily = sessionFamily((sessionId) =>
  atom((get) => {
    const { isLoaded, isLoading } = get(sessionHistoryAtomFamily(sessionId));
    const { running } = get(sessionRunningAtomFamily(sessionId));
    const session = readySession(get, sessionId);
    return (
      session !== undefined &&
      isLoaded &&
      (running || (!isLoading && !session.isInterrupted)) &&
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
      !get(isQueuePausedAtomFamily(sessionId))
    );
  }),
);

/**
 * The core normally sends the next message by itself. This is for cases in which it couldn't, for instance because no
 * window was open.
 */
export function useQueueGoesOn(sessionId: string): void {
  const store = useStore();
  const nextId = useAtomValue(queuedMessagesAtomFamily(sessionId)).find(isFree)?.id;
  const canGoOn = useAtomValue(canGoOnAtomFamily(sessionId));
  useEffect(() => {
    if (nextId && canGoOn) void sendNext(store, sessionId);
  }, [store, sessionId, nextId, canGoOn]);
}

const isFree = ({ isHeld }: QueuedMessage) => !isHeld;

async function sendNext(store: Store, sessionId: string): Promise<void> {
  const session = readySession(store.get, sessionId);
  const message = store.get(queuedMessagesAtomFamily(sessionId)).find(isFree);
  if (!session || !message) return;
  try {
    // With "after_current", the message can't be added to its own run if the core has started that meanwhile.
    const disposition = await submitMessage(session, message, { dispatch: "after_current" });
    if (disposition === "queued") pauseQueue(store, sessionId);
  } catch (error) {
    console.error("[AgentView] 自动发送队列消息失败:", error);
    pauseQueue(store, sessionId);
    toast.error("自动发送队列消息失败", { description: getIpcErrorMessage(error, "请稍后再试") });
  }
}

export function showQueue({ set }: { set: Setter }, sessionId: string, waiting: QueuedAgentMessage[]): void {
  set(queuedMessagesAtomFamily(sessionId), waiting.map(readQueuedMessage));
}

/** Only called when the session is opened. After that, the core sends an event for each change. */
export async function loadQueue(store: Store, sessionId: string): Promise<void> {
  try {
    showQueue(store, sessionId, await pageBridge.getQueuedAgentMessages(sessionId));
  } catch (error) {
    console.error("[AgentView] 读取队列失败:", error);
    toast.error("排队的消息没能读取", {
      id: `queue-${sessionId}`,
      description: "它们仍然保存在本机。",
      action: { label: "重新读取", onClick: () => void loadQueue(store, sessionId) },
    });
  }
}
