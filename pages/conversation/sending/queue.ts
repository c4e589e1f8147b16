// Messages that wait until the current run is over. The core stores the queue, and sends an event for each change.
import type { AgentSubmitResult } from "@velmora/shared/types/agent-session.ts";
import { createUserMessage } from "@velmora/shared/utils/user-message.ts";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { appendOnce } from "../../rules/live-messages.ts";
import { composeMessage } from "../../rules/message-parts.ts";
import type { QueuedMessage } from "../../rules/queued-message.ts";
import { batch } from "../../state/batch.ts";
import { removeMapKey, setMapKey, setMember } from "../../state/collections.ts";
import { queuedMessagesAtomFamily } from "../../state/composer.ts";
import { agentMessagesAtom } from "../../state/messages.ts";
import {
  agentStreamErrorsAtom,
  runStateAtomFamily,
  sessionRunningAtomFamily,
  stoppedByUserAtom,
} from "../../state/runs.ts";
import { reorderQueuedMessages } from "../composer/queued-messages.ts";
import { type ReadySession, readySession } from "../session.ts";
import { returnToComposer, toComposerContent } from "./composer-content.ts";
import { pauseQueue, resumeQueue } from "./queue-pause.ts";
import { runInput } from "./start-run.ts";

/** Sends a message to the core, either to wait until the current run is over or to be added to it now. */
export async function submitMessage(
  session: ReadySession,
  message: QueuedMessage,
  how: { dispatch: "after_current" } | { dispatch: "now"; interrupt: boolean },
): Promise<AgentSubmitResult["disposition"]> {
  const { startedAt: _chosenByTheCore, ...input } = runInput(session, 0);
  const { disposition } = await pageBridge.submitOrEnqueueAgentMessage({
    ...input,
    ...composeMessage(message),
    queueMessageId: message.id,
    writtenAt: message.createdAt,
    ...how,
  });
  return disposition;
}

/** Adds a message to the current run, or starts a run with it. Rejects with the core's error. */
export async function dispatchQueuedMessage(
  store: Store,
  session: ReadySession,
  message: QueuedMessage,
): Promise<void> {
  const { sessionId } = session;
  const wasStopped = store.get(stoppedByUserAtom).has(sessionId);
  batch(store, (get, set) => {
    set(stoppedByUserAtom, (ids) => setMember(ids, sessionId, false));
    set(agentStreamErrorsAtom, (errors) => removeMapKey(errors, sessionId));
    pauseQueue({ get, set }, sessionId);
  });
  const { running: interrupt } = store.get(sessionRunningAtomFamily(sessionId));
  const { startedAt, countsFrom = startedAt, waitsSince = Date.now() } = store.get(runStateAtomFamily(sessionId)) ?? {};
  const workedMs = interrupt && countsFrom !== undefined ? waitsSince - countsFrom : undefined;
  const disposition = await submitMessage(session, message, { dispatch: "now", interrupt }).catch((error) => {
    store.set(stoppedByUserAtom, (ids) => setMember(ids, sessionId, wasStopped));
    throw error;
  });
  if (disposition === "injected") showInjectedMessage(store, sessionId, message, workedMs);
}

/**
 * Adds the message to the live messages, so that the rest of the run is shown below it, with a time of its own.
 * `workedMs` is how long the agent had worked on the answer that it interrupts.
 */
function showInjectedMessage(store: Store, sessionId: string, message: QueuedMessage, workedMs?: number): void {
  const { rawUserMessage = "" } = composeMessage(message);
  const shown = createUserMessage(rawUserMessage, message.id);
  shown._interruptedAfterMs = workedMs;
  shown._velmoraLiveRunStartedAt = store.get(runStateAtomFamily(sessionId))?.startedAt;
  store.set(agentMessagesAtom, (all) => setMapKey(all, sessionId, appendOnce(all.get(sessionId) ?? [], shown)));
  store.set(runStateAtomFamily(sessionId), (run) => run && { ...run, countsFrom: Date.now(), waitsSince: undefined });
}

// What the person can do with a waiting message. It is always removed from the core's queue first. If it is no longer
// there, it is already being sent.

const dispatching = new Set<string>();

export async function sendQueuedMessageNow(store: Store, sessionId: string, messageId: string): Promise<void> {
  const session = readySession(store.get, sessionId);
  if (!session || dispatching.has(sessionId)) return;
  dispatching.add(sessionId);
  try {
    const message = await takeFromQueue(store, sessionId, messageId, {
      tooLate: "消息已开始发送，无法再立即发送",
      failed: "队列消息操作失败",
    });
    if (!message) return;
    try {
      await dispatchQueuedMessage(store, session, message);
    } catch (error) {
      console.error("[AgentView] 队列消息发送失败:", error);
      // The message is no longer in the core's queue, so it is returned to the composer.
      batch(store, (get, set) => returnToComposer({ get, set }, sessionId, toComposerContent(message)));
      toast.error("队列消息发送失败", { description: getIpcErrorMessage(error, "请稍后再试") });
    }
  } finally {
    dispatching.delete(sessionId);
  }
}

export async function recallQueuedMessage(store: Store, sessionId: string, messageId: string): Promise<void> {
  const message = await takeFromQueue(store, sessionId, messageId, {
    tooLate: "消息已开始发送，无法撤回",
    failed: "撤回队列消息失败",
  });
  if (message) batch(store, (get, set) => returnToComposer({ get, set }, sessionId, toComposerContent(message)));
}

export async function removeQueuedMessage(store: Store, sessionId: string, messageId: string): Promise<void> {
  await takeFromQueue(store, sessionId, messageId, {
    tooLate: "消息已开始发送，无法删除",
    failed: "删除队列消息失败",
  });
}

export function moveQueuedMessage(
  store: Store,
  sessionId: string,
  sourceId: string,
  targetId: string,
  placement: "before" | "after",
): void {
  resumeQueue(store, sessionId);
  const queue = queuedMessagesAtomFamily(sessionId);
  const before = store.get(queue);
  const moved = reorderQueuedMessages(before, sourceId, targetId, placement);
  store.set(queue, moved);
  pageBridge.moveAgentQueuedMessage({ sessionId, sourceId, targetId, placement }).catch((error) => {
    console.error("[AgentView] 调整主进程队列顺序失败:", error);
    store.set(queue, (present) => (present === moved ? before : present));
    toast.error("队列顺序没能保存", { description: getIpcErrorMessage(error, "请稍后再试") });
  });
}

async function takeFromQueue(
  store: Store,
  sessionId: string,
  messageId: string,
  texts: { tooLate: string; failed: string },
): Promise<QueuedMessage | undefined> {
  resumeQueue(store, sessionId);
  const message = store.get(queuedMessagesAtomFamily(sessionId)).find(({ id }) => id === messageId);
  try {
    if (await pageBridge.cancelAgentQueuedMessage({ sessionId, messageId })) return message;
    toast.info(texts.tooLate);
  } catch (error) {
    console.error("[AgentView] 取消主进程队列失败:", error);
    toast.error(texts.failed, { description: getIpcErrorMessage(error, "请稍后再试") });
  }
  return undefined;
}
