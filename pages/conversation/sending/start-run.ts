// Starts all runs from this page. The session is immediately shown as busy. If the core doesn't accept the message, all
// changes that were made here are reverted.
import type { AgentSendMessageInput } from "@velmora/shared/types/agent-session.ts";
import { inferAgentSdkContextWindow, inferContextWindow } from "@velmora/shared/utils/models/context-window.ts";
import { createUserMessage } from "@velmora/shared/utils/user-message.ts";
import type { Store } from "jotai/vanilla";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import type { RunState } from "../../rules/run-state.ts";
import { batch } from "../../state/batch.ts";
import { removeMapKey, setMember } from "../../state/collections.ts";
import { agentStreamErrorsAtom, runStateAtomFamily, stoppedByUserAtom } from "../../state/runs.ts";
import { draftSessionIdsAtom } from "../../state/sessions.ts";
import { showAhead, takeBack } from "../history.ts";
import type { ReadySession, Session } from "../session.ts";
import { syncWithCore } from "./sync-with-core.ts";

/** The input of a run, without the members that depend on its session. */
export type SentMessage = Omit<
  AgentSendMessageInput,
  "sessionId" | "channelId" | "modelId" | "agentRuntime" | "workspaceId" | "startedAt" | "permissionModeOverride"
>;

export type StartResult =
  | { isTaken: true }
  /** The run hasn't begun, and the core hasn't stored the message. */
  | { isTaken: false; reason: string };

/** Shows the message and starts its run. Resolves when the run has begun, or when it is certain that it won't begin. */
export async function startRun(store: Store, session: ReadySession, message: SentMessage): Promise<StartResult> {
  const { sessionId } = session;
  const startedAt = Date.now();
  const uuid = crypto.randomUUID();
  const runState = runStateAtomFamily(sessionId);
  const before = store.get(runState);
  const wasDraft = store.get(draftSessionIdsAtom).has(sessionId);
  const wasStopped = store.get(stoppedByUserAtom).has(sessionId);
  batch(store, (get, set) => {
    set(agentStreamErrorsAtom, (errors) => removeMapKey(errors, sessionId));
    set(stoppedByUserAtom, (ids) => setMember(ids, sessionId, false));
    set(draftSessionIdsAtom, (ids) => setMember(ids, sessionId, false));
    set(runState, beginRun(session, before, startedAt));
    showAhead({ get, set }, sessionId, createUserMessage(message.rawUserMessage ?? message.userMessage, uuid));
  });
  const outcome = await requestRun({ ...runInput(session, startedAt), ...message, userMessageUuid: uuid });
  if (!outcome.isTaken) {
    batch(store, (get, set) => {
      set(agentStreamErrorsAtom, (errors) => removeMapKey(errors, sessionId));
      set(stoppedByUserAtom, (ids) => setMember(ids, sessionId, wasStopped));
      set(draftSessionIdsAtom, (ids) => (wasDraft ? setMember(ids, sessionId, true) : ids));
      set(runState, (state) => (state?.startedAt === startedAt ? before : state));
      takeBack({ get, set }, sessionId, uuid);
    });
    await syncWithCore(store, sessionId);
  }
  return outcome;
}

export function runInput(session: ReadySession, startedAt: number) {
  const { sessionId, channelId, modelId, workspaceId, permissionMode } = session;
  return {
    sessionId,
    channelId,
    ...(modelId && { modelId }),
    ...(workspaceId && { workspaceId }),
    agentRuntime: "pi",
    startedAt,
    permissionModeOverride: permissionMode,
  } as const;
}

export function beginRun(session: Session, before: RunState | undefined, startedAt: number): RunState {
  return {
    running: true,
    model: session.modelId,
    startedAt,
    inputTokens: before?.inputTokens,
    contextWindow: estimateContextWindow(session) ?? before?.contextWindow,
  };
}

function estimateContextWindow({ modelId, channel }: Session): number | undefined {
  return channel ? inferAgentSdkContextWindow(modelId, channel.provider) : inferContextWindow(modelId);
}

/**
 * The request itself stays open until the run is over, which may take hours. If the core refuses, it may also send an
 * error and an end without a beginning. So a run only counts as begun after the event for this. Later errors are part
 * of the conversation.
 */
export function requestRun(input: AgentSendMessageInput): Promise<StartResult> {
  const { sessionId, startedAt } = input;
  const { promise, resolve } = Promise.withResolvers<StartResult>();
  let reason = "";
  const unsubscribers = [
    pageBridge.onAgentStreamEvent(({ sessionId: source, payload }) => {
      if (source !== sessionId || payload.kind !== "velmora_event") return;
      if (payload.event.type === "run_started" && payload.event.startedAt === startedAt) resolve({ isTaken: true });
    }),
    pageBridge.onAgentStreamError((failure) => {
      if (failure.sessionId === sessionId) reason = failure.error;
    }),
  ];
  pageBridge.sendAgentMessage(input).then(
    () => resolve({ isTaken: false, reason }),
    (error) => {
      console.error("[AgentView] 发送消息失败:", error);
      resolve({ isTaken: false, reason: getIpcErrorMessage(error, reason) });
    },
  );
  return promise.finally(() => {
    for (const unsubscribe of unsubscribers) unsubscribe();
  });
}
