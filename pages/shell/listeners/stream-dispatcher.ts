// Applies an event of a run to the page's state: the live messages, the run state, the open questions, and the changed
// files. Events of ended runs are ignored.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentStreamDelta, AgentStreamEvent, VelmoraEvent } from "@velmora/shared/types/agent-stream.ts";
import type { Getter, Setter } from "jotai";
import { toast } from "sonner";
import { appendOnce, applyDelta, firstMessageOf, type MessageOrigin, storeMessage } from "../../rules/live-messages.ts";
import {
  applyRunStart,
  isOfAnotherRun,
  isRunAtOrAfter,
  shouldApplyExternalRunStart,
} from "../../rules/run-identity.ts";
import { clearSettledRetry, freshRunState, type RunState, reduceRunState } from "../../rules/run-state.ts";
import { isRetryEvent, type SessionStreamEvent, streamPayloadToEvents } from "../../rules/stream-events.ts";
import { uiCopy } from "../../rules/ui-copy.ts";
import { automationsAtom } from "../../state/automations.ts";
import { batch } from "../../state/batch.ts";
import { removeMapKey, setMapKey, setMapList, setMember } from "../../state/collections.ts";
import { planModeSessionsAtom, sessionInitialMessageAtom } from "../../state/composer.ts";
import { sessionCurrentRunIdAtom } from "../../state/files.ts";
import { agentMessagesAtom } from "../../state/messages.ts";
import { defaultModelAtom, modelChannelsAtom } from "../../state/models.ts";
import {
  addRequest,
  pendingAskUserRequestsAtom,
  pendingPermissionRequestsAtom,
  pendingPlanApprovalsAtom,
  removeRequest,
} from "../../state/requests.ts";
import { agentStreamErrorsAtom, runStateAtomFamily, unviewedCompletionsAtom } from "../../state/runs.ts";
import { deletedSessionIdsAtom, sessionsByIdAtom } from "../../state/sessions.ts";
import { followWrites } from "./file-tracking.ts";
import type { ListenerContext } from "./listener-context.ts";
import { remindOfRequest } from "./reminders.ts";

export function dispatchStreamEvent(context: ListenerContext, event: AgentStreamEvent): void {
  if (context.store.get(deletedSessionIdsAtom).has(event.sessionId)) return;
  batch(context.store, (get, set) => applyStreamEvent(context, event, get, set));
}

function applyStreamEvent(
  context: ListenerContext,
  { sessionId, payload }: AgentStreamEvent,
  get: Getter,
  set: Setter,
): void {
  if (payload.kind === "velmora_event") {
    const { event } = payload;
    if (event.type === "external_run_started") startExternalRun(event, get, set);
    if (event.type === "run_started" && !startRun(context, sessionId, event, get, set)) return;
    if (event.type === "automation_graduated") tellOfNextRun(sessionId, get);
  }
  if (payload.kind === "sdk_delta" && !takeDelta(sessionId, payload.delta, get, set)) return;
  if (payload.kind === "sdk_message" && payload.message.type !== "prompt_suggestion") {
    if (!takeMessage(sessionId, payload.message, get, set)) return;
  }
  for (const event of streamPayloadToEvents(payload)) applySessionEvent(context, sessionId, event, get, set);
}

/** A person has written into the session of a scheduled task, so the next run gets another one. */
function tellOfNextRun(sessionId: string, get: Getter): void {
  const taskId = get(sessionsByIdAtom).get(sessionId)?.sourceAutomationId;
  const hasNextRun = get(automationsAtom).some(({ id, active }) => id === taskId && active);
  if (hasNextRun) toast(uiCopy.scheduledSessionOpened, { duration: 6000 });
}

/** Returns false if the run has already ended, because its start was reported late. */
function startRun(
  { completedRuns }: ListenerContext,
  sessionId: string,
  run: Extract<VelmoraEvent, { type: "run_started" }>,
  get: Getter,
  set: Setter,
): boolean {
  const completed = completedRuns.get(sessionId);
  if (completed && isRunAtOrAfter(completed, run)) return false;
  completedRuns.delete(sessionId);
  const before = get(runStateAtomFamily(sessionId));
  const after = applyRunStart(before, run);
  set(runStateAtomFamily(sessionId), after);
  // Removes the error of the previous run.
  if (after !== before) set(agentStreamErrorsAtom, (errors) => removeMapKey(errors, sessionId));
  set(unviewedCompletionsAtom, (ids) => setMember(ids, sessionId, false));
  return true;
}

/**
 * Shows a run that was started by a bot, the phone, a scheduled task or another session. The open tabs don't change.
 */
function startExternalRun(
  event: Extract<VelmoraEvent, { type: "external_run_started" }>,
  get: Getter,
  set: Setter,
): void {
  const { sessionId, startedAt, runGeneration, modelId } = event;
  const state = get(runStateAtomFamily(sessionId));
  if (!shouldApplyExternalRunStart(state, startedAt, runGeneration)) return;
  set(agentStreamErrorsAtom, (errors) => removeMapKey(errors, sessionId));
  set(unviewedCompletionsAtom, (ids) => setMember(ids, sessionId, false));
  set(runStateAtomFamily(sessionId), {
    ...state,
    ...freshRunState(state, event),
    model: modelId ?? state?.model,
  });
  changeMessages(set, sessionId, (messages) => appendOnce(messages, firstMessageOf(event)));
}

function changeMessages(set: Setter, sessionId: string, change: (messages: SDKMessage[]) => SDKMessage[]): void {
  set(agentMessagesAtom, (all) => setMapList(all, sessionId, change(all.get(sessionId) ?? [])));
}

/** Returns the model and the provider of the session, if they are known. */
function originOf(get: Getter, sessionId: string, modelId?: string): MessageOrigin {
  const session = get(sessionsByIdAtom).get(sessionId);
  const fallback = get(defaultModelAtom);
  const channelId = session?.channelId ?? fallback.channelId;
  const _channelProvider = get(modelChannelsAtom).find((channel) => channel.id === channelId)?.provider;
  const _channelModelId = modelId ?? session?.modelId ?? fallback.modelId;
  return { ...(_channelModelId && { _channelModelId }), ...(_channelProvider && { _channelProvider }) };
}

function takeDelta(sessionId: string, delta: AgentStreamDelta, get: Getter, set: Setter): boolean {
  const runState = runStateAtomFamily(sessionId);
  const { runStartedAt: startedAt, runGeneration } = delta;
  if (isOfAnotherRun(get(runState), { startedAt, runGeneration })) return false;
  const origin = originOf(get, sessionId, delta._channelModelId);
  changeMessages(set, sessionId, (messages) => applyDelta(messages, delta, origin));
  if (delta.deltas.some((piece) => piece.type !== "start")) set(runState, (state) => state && clearSettledRetry(state));
  return true;
}

function takeMessage(sessionId: string, message: SDKMessage, get: Getter, set: Setter): boolean {
  const state = get(runStateAtomFamily(sessionId));
  const { _velmoraLiveRunStartedAt: startedAt, _velmoraLiveRunGeneration: runGeneration } = message;
  if (isOfAnotherRun(state, { startedAt, runGeneration })) return false;
  const isReplay = "isReplay" in message && message.isReplay;
  if (isReplay || (message.type === "system" && message.subtype === "thinking_tokens")) return true;
  completeMessage(message, state, originOf(get, sessionId));
  changeMessages(set, sessionId, (messages) => storeMessage(messages, message));
  return true;
}

/**
 * Adds the fields that the views need. The message can be changed directly, because it has just been received and isn't
 * used elsewhere yet.
 */
function completeMessage(message: SDKMessage, state: RunState | undefined, origin: MessageOrigin): void {
  message._createdAt ??= (message.type === "assistant" ? state?.startedAt : undefined) ?? Date.now();
  message._velmoraLiveRunStartedAt ??= state?.startedAt;
  if (message.type === "assistant") {
    message._channelModelId ??= origin._channelModelId;
    message._channelProvider ??= origin._channelProvider;
  }
}

function applySessionEvent(
  context: ListenerContext,
  sessionId: string,
  event: SessionStreamEvent,
  get: Getter,
  set: Setter,
): void {
  const runState = runStateAtomFamily(sessionId);
  const before = get(runState);
  if (isRetryEvent(event) && event.runStartedAt !== undefined && before?.startedAt !== event.runStartedAt) return;

  if (event.type !== "prompt_suggestion") {
    if (!before?.running) set(unviewedCompletionsAtom, (ids) => setMember(ids, sessionId, false));
    // Late events of an ended run are ignored, because the session would be shown as running forever.
    if (before || !context.completedRuns.has(sessionId)) {
      set(runState, reduceRunState(before ?? { running: true }, event));
    }
    const startedAt = get(runState)?.startedAt;
    if (startedAt !== undefined) {
      set(sessionCurrentRunIdAtom, (ids) => setMapKey(ids, sessionId, String(startedAt)));
    }
  }
  if (event.type === "retry_cleared") set(agentStreamErrorsAtom, (errors) => removeMapKey(errors, sessionId));
  if (event.type === "tool_start" || event.type === "tool_result") followWrites(context, sessionId, event, set);
  if ("requestId" in event) context.settledIds.add(event.requestId);
  applyRequestEvent(context, sessionId, event, set);
}

function applyRequestEvent(context: ListenerContext, sessionId: string, event: SessionStreamEvent, set: Setter): void {
  const setPlanMode = (active: boolean) => set(planModeSessionsAtom, (ids) => setMember(ids, sessionId, active));
  switch (event.type) {
    case "prompt_suggestion":
      console.info(`[GlobalAgentListeners] 收到建议: sessionId=${sessionId} ${event.suggestion.slice(0, 50)}`);
      set(sessionInitialMessageAtom, (all) => setMapKey(all, sessionId, event.suggestion));
      break;
    case "permission_request":
      addRequest(set, pendingPermissionRequestsAtom, sessionId, event.request);
      remindOfRequest(context, sessionId, event);
      break;
    case "permission_resolved":
      removeRequest(set, pendingPermissionRequestsAtom, event.requestId);
      break;
    case "ask_user_request":
      addRequest(set, pendingAskUserRequestsAtom, sessionId, event.request);
      remindOfRequest(context, sessionId, event);
      break;
    case "ask_user_resolved":
      removeRequest(set, pendingAskUserRequestsAtom, event.requestId);
      break;
    case "exit_plan_mode_request":
      addRequest(set, pendingPlanApprovalsAtom, sessionId, event.request);
      setPlanMode(false);
      remindOfRequest(context, sessionId, event);
      break;
    case "exit_plan_mode_resolved":
      removeRequest(set, pendingPlanApprovalsAtom, event.requestId);
      break;
    case "enter_plan_mode":
      setPlanMode(true);
      break;
    case "plan_mode_changed":
      setPlanMode(event.active);
      break;
    case "permission_mode_changed":
      console.info(`[GlobalAgentListeners] 权限模式变更: ${event.mode}`);
      setPlanMode(event.mode === "plan");
      break;
  }
}
