// Runs a child session once, and updates the delegation's record when the run ends.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSendMessageInput, DelegationStatus } from "@velmora/shared/types/agent-session.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { agentServices, sessionOf } from "../run/service-access.ts";
import type { DelegationRecord } from "./delegation-records.ts";
import { summarizeChildResult } from "./delegation-texts.ts";

type Ending = Pick<DelegationRecord, "error" | "resultSummary">;

/**
 * Resolves when the run is over. If the child was stopped and continued meanwhile, the record belongs to the new run,
 * and the late end of this one is ignored. If the run fails, this is in the record before the promise rejects.
 */
export async function runChild(record: DelegationRecord, input: Partial<AgentSendMessageInput>): Promise<void> {
  const { completion, childSessionId, parentSessionId } = record;
  const finish = (status: DelegationStatus, ending: Ending) => {
    if (record.completion === completion) markDelegationFinished(record, status, ending);
  };
  try {
    await agentServices().agent.runAgentHeadless(
      {
        userMessage: "",
        startedAt: Date.now(),
        ...input,
        sessionId: childSessionId,
        channelId: input.channelId ?? record.channelId,
        modelId: input.modelId ?? record.modelId,
        permissionModeOverride: record.permissionMode,
        triggeredBy: "delegation",
      },
      {
        source: "delegation",
        originSessionId: parentSessionId,
        onError: (error) => finish("failed", { error }),
        onComplete(messages = [], { status }) {
          // The run may have been paused before there was anything to resume. In this case, too, the task isn't
          // completed.
          const reached = status === "stopped" ? "cancelled" : status === "paused" ? "interrupted" : "completed";
          finish(reached, { resultSummary: summarizeChildResult(latestOf(messages, childSessionId)) });
        },
        onTitleUpdated(title) {
          record.title = title;
        },
      },
    );
  } catch (error) {
    finish("failed", { error: errorMessage(error, "未知错误") });
    throw error;
  }
}

/**
 * The messages of this run, then the earlier ones: if the run ended before the child said anything, its last earlier
 * answer counts.
 */
function* latestOf(messages: SDKMessage[], childSessionId: string): Generator<SDKMessage> {
  yield* messages.toReversed();
  yield* agentServices().sessions.latestMessages(childSessionId);
}

/** Starts a run that nobody waits for. If it fails, the parent finds that in the record. */
export function startChildRun(record: DelegationRecord, input: Partial<AgentSendMessageInput>): void {
  runChild(record, input).catch((error) => console.error(`[协作工具] 子会话运行失败: ${record.childSessionId}`, error));
}

/**
 * Ends a running record, which can happen only once. If the child has a run that can be resumed, it counts as
 * interrupted, whatever the run has reported.
 */
export function markDelegationFinished(record: DelegationRecord, status: DelegationStatus, ending: Ending = {}): void {
  if (record.status !== "running") return;
  const isUnfinished = status !== "cancelled" && sessionOf(record.childSessionId)?.durablePending;
  record.status = isUnfinished ? "interrupted" : status;
  record.completedAt = Date.now();
  record.error = ending.error;
  record.resultSummary = ending.resultSummary;
  storeStatus(record.childSessionId, record.status);
  record.completion.resolve();
}

/** Never fails: otherwise the parent might wait for ever because the child was deleted or the disk is full. */
export function storeStatus(childSessionId: string, delegationStatus: DelegationStatus): void {
  try {
    const child = sessionOf(childSessionId);
    if (!child || child.delegationStatus === delegationStatus) return;
    agentServices().sessions.updateAgentSessionMeta(childSessionId, { delegationStatus });
  } catch (error) {
    console.error(`[协作工具] 保存委派状态失败: ${childSessionId}`, error);
  }
}
