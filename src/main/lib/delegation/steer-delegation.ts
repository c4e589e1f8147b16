// Stops, continues and resumes a child session, and changes its reasoning level.
import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { agentServices, sessionOf } from "../run/service-access.ts";
import { assertNonBlank } from "../tools/check-arguments.ts";
import { markDelegationFinished, runChild, startChildRun, storeStatus } from "./child-runs.ts";
import { type CollaborationToolContext, getCurrentParentPermissionMode, type Parent } from "./delegation-context.ts";
import {
  createDelegationCompletion,
  DEFAULT_DELEGATION_WAIT_SECONDS,
  type DelegationRecord,
  type LiveDelegations,
} from "./delegation-records.ts";
import { assertThinkingLevel, getThinkingLevelSummary } from "./delegation-texts.ts";
import * as views from "./delegation-views.ts";
import { HOW_TO_ANSWER, waitForLiveRecords } from "./delegation-waits.ts";

export async function stopDelegation(parent: Parent, delegationId: string) {
  const child = views.requireLinkedSession(parent, delegationId);
  const record = parent.live.records.get(delegationId);
  const stopped = record?.status === "running" || child.durablePending === true;
  if (stopped) {
    const completion = record?.completion;
    await agentServices().agent.stopAgent(child.id);
    // If the child was continued during the stop, that is a new run, which isn't cancelled.
    if (record && record.completion === completion) cancel(record);
    storeStatus(child.id, record?.status ?? "cancelled");
  }
  return { delegation: views.getDelegationResult(parent, delegationId), stopped };
}

function cancel(record: DelegationRecord): void {
  markDelegationFinished(record, "cancelled");
  record.status = "cancelled";
  record.completedAt = Date.now();
}

/** Continues the child in its own session, with the present mode of its parent. */
export async function continueDelegation(
  context: CollaborationToolContext,
  { delegationId, message }: { delegationId: string; message: string },
  signal?: AbortSignal,
) {
  const record = views.getDelegationRecordForContinuation(context, delegationId);
  const child = record && sessionOf(record.childSessionId);
  if (!record || !child) throw views.notFound(delegationId);
  if (record.status === "running") throw new Error(`委派正在运行中，无法追加指令: ${delegationId}`);
  const mode = getCurrentParentPermissionMode(context);

  if (child.durablePending) {
    setRunning(record, mode);
    startChildRun(record, prepareResume(context.live, child, message));
    return { delegation: views.getDelegationSummary(record), note: "正在继续专员的未完成任务。" };
  }
  const userMessage = assertNonBlank(message, "message");
  setRunning(record, mode);
  startChildRun(record, { userMessage, workspaceId: context.workspaceId });
  const outcome = await waitForLiveRecords(context, [record], DEFAULT_DELEGATION_WAIT_SECONDS, 1, signal);
  return { delegation: views.tellDelegation(record), note: NOTES[outcome] };
}

const NOTES = {
  completed: undefined,
  timeout: "子会话仍在运行中（等待超时），可稍后用 wait_for_delegations 等待结果。",
  question: HOW_TO_ANSWER,
};

/** Resumes a child after a pause or a restart. Resolves when the resumed run is over. */
export async function resumePendingDelegation(live: LiveDelegations, childSessionId: string): Promise<void> {
  const child = sessionOf(childSessionId);
  if (!child?.durablePending || !child.parentSessionId || !child.sourceDelegationId) {
    throw new Error("该专员没有可继续的任务。");
  }
  const parent = { sessionId: child.parentSessionId, live, channelId: child.channelId, workspaceId: child.workspaceId };
  const record = views.getDelegationRecordForContinuation(parent, child.sourceDelegationId);
  if (!record) throw new Error("未找到专员任务。");
  if (record.status === "running") throw new Error("专员任务仍在运行。");
  // The child keeps its mode, unless the parent is in plan mode now.
  const isPlanning = getCurrentParentPermissionMode(parent) === "plan";
  setRunning(record, isPlanning ? "plan" : (child.permissionMode ?? record.permissionMode));
  await runChild(record, prepareResume(live, child, ""));
}

/** Resumes all children of a session without waiting for them. */
export function resumePendingDelegations(
  live: LiveDelegations,
  parentSessionId: string,
  exceptSessionIds: readonly string[] = [],
): void {
  for (const { id, durablePending } of views.listChildSessions(parentSessionId)) {
    if (!durablePending || exceptSessionIds.includes(id)) continue;
    resumePendingDelegation(live, id).catch((error) => console.error("[专员] 恢复任务失败", error));
  }
}

/** Resumes the child's own children, and returns the input with which the child itself is resumed. */
function prepareResume(
  live: LiveDelegations,
  { id, durableInput, workspaceId }: AgentSessionMeta,
  userMessage: string,
) {
  resumePendingDelegations(live, id);
  return { ...durableInput, userMessage, resumePending: true, workspaceId };
}

/** Writes the session's record first: if that fails, the record in memory is unchanged too. */
function setRunning(record: DelegationRecord, permissionMode: VelmoraPermissionMode): void {
  const { sessions } = agentServices();
  sessions.updateAgentSessionMeta(record.childSessionId, { delegationStatus: "running", permissionMode });
  Object.assign(record, {
    status: "running",
    permissionMode,
    error: undefined,
    resultSummary: undefined,
    completedAt: undefined,
    completion: createDelegationCompletion(),
  } satisfies Partial<DelegationRecord>);
}

export function setDelegationThinkingLevel(parent: Parent, delegationId: string, level: unknown) {
  const reasoningLevel = assertThinkingLevel(level ?? "");
  const { id } = views.requireLinkedSession(parent, delegationId);
  const child = agentServices().sessions.updateAgentSessionMeta(id, { reasoningLevel });
  const record = parent.live.records.get(delegationId);
  if (record) record.thinkingLevel = reasoningLevel;
  return {
    delegationId,
    childSessionId: id,
    modelId: child.modelId,
    status: record?.status ?? child.delegationStatus,
    ...getThinkingLevelSummary(child.reasoningLevel),
    effectiveTiming: "next_turn",
    note:
      record?.status === "running"
        ? "子会话当前 turn 已按启动时的思考强度运行；新强度从下一轮或续跑开始生效。"
        : "新强度将在该子会话下一次续跑时生效。",
  };
}
