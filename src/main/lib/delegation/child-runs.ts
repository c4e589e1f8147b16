// One run of a child, and what its end does to the delegation's record.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSendMessageInput, DelegationStatus } from "@velmora/shared/types/agent-session.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { agentServices, sessionOf } from "../run/service-access.ts";
import type { DelegationRecord } from "./delegation-records.ts";
import { summarizeChildResult } from "./delegation-texts.ts";

type Ending = Pick<DelegationRecord, "error" | "resultSummary">;

/**
 * Resolves when the run is over. What the run reports counts only as long as the record is still this run's: after a stop
 * and a continuation, its late end must not finish the new one. A failure has been written to the record when it is passed on.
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
          // A pause that came too early to leave anything to resume has not completed the task either.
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

/** A run that was ended before it had said anything leaves what the child had said before. */
function* latestOf(messages: SDKMessage[], childSessionId: string): Generator<SDKMessage> {
  yield* messages.toReversed();
  yield* agentServices().sessions.latestMessages(childSessionId);
}

/** For a run that nobody waits for. The parent reads its failure from the record. */
export function startChildRun(record: DelegationRecord, input: Partial<AgentSendMessageInput>): void {
  runChild(record, input).catch((error) => console.error(`[协作工具] 子会话运行失败: ${record.childSessionId}`, error));
}

/** Ends a running record, once. A child that has work left to resume was interrupted, whatever its run reported. */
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

/** Never fails: a parent must not wait for ever because its child was deleted, or the disk is full. */
export function storeStatus(childSessionId: string, delegationStatus: DelegationStatus): void {
  try {
    const child = sessionOf(childSessionId);
    if (!child || child.delegationStatus === delegationStatus) return;
    agentServices().sessions.updateAgentSessionMeta(childSessionId, { delegationStatus });
  } catch (error) {
    console.error(`[协作工具] 保存委派状态失败: ${childSessionId}`, error);
  }
}
