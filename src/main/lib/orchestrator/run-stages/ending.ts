// The end of a registered run, whichever way it comes: save the messages, write the session's record, release the run,
// tell whoever started it. A step that fails is logged, and the next ones still run.
import type { SDKAssistantMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { needsPerson, readRefusal } from "@velmora/shared/utils/errors/model-refusal.ts";
import { CONTEXT_FULL_CODE, PROCESS_EXIT_CODE } from "@velmora/shared/utils/errors/plain-failure.ts";
import { STOP_MARK } from "../../run/active-run.ts";
import { isTrivialTitleMessage } from "../../sessions/title-text.ts";
import type { ActiveRuns } from "../active-runs.ts";
import { isCompactCommand } from "../query/message-text.ts";
import { quietly, type RunEndDetails } from "../run-reporter.ts";
import { emptyReplyFailure, executionFailure, type RunFailure, reportedFailure } from "./failures.ts";
import { type FollowContext, publishMessage, type QueryResult } from "./follow-query.ts";
import { removeCutReplies } from "./interrupted-run.ts";
import type { OrchestratorNeeds, RunOrder } from "./order.ts";
import { endUntaken } from "./unfinished-run.ts";

/** It also has to fit an answer that isn't a plan. */
const PLAN_SUGGESTION = "请按刚才说的去做";

export class RunEnding {
  readonly #order: RunOrder;
  readonly #needs: OrchestratorNeeds;
  readonly #runs: ActiveRuns;
  readonly #context: FollowContext;

  constructor(order: RunOrder, needs: OrchestratorNeeds, runs: ActiveRuns, context: FollowContext) {
    this.#order = order;
    this.#needs = needs;
    this.#runs = runs;
    this.#context = context;
  }

  /** The user has stopped the run, or is deleting the session. */
  isGivenUp(): boolean {
    return this.#order.run.stop.aborted || this.#isDeleting();
  }

  stopped(result?: QueryResult): void {
    this.#order.run.keep(STOP_MARK);
    this.#close({ stoppedByUser: true });
    this.#complete({ stoppedByUser: true, ...resultOf(result) });
  }

  /** The query threw. */
  failed(error: unknown): void {
    console.error("[Agent 编排] 执行失败:", error);
    this.#fail(executionFailure(error), {});
  }

  /** The query ended by itself. */
  finished(result: QueryResult): void {
    const { run } = this.#order;
    if (result.failure) this.#reportedFailure(result.failure, result);
    else if (isEmpty(result)) {
      const failure = emptyReplyFailure(result.subtype, result.errors);
      console.warn(`[Agent 编排] 本轮没有收到可展示内容: sessionId=${run.sessionId}, resultSubtype=${result.subtype}`);
      this.#fail(failure, { resultSubtype: "empty_response", resultErrors: [failure.text] });
    } else {
      this.#suggestPlan();
      this.#close({}, undefined, result);
      const { resumePending, userMessageUuid } = this.#order.input;
      if (resumePending && result.subtype === "success") {
        quietly("删除写到一半的回复", () => removeCutReplies(run.sessionId, this.#needs.sessions, userMessageUuid));
      }
      const errorText = describeFailedResult(result);
      this.#complete({ stoppedByUser: false, ...resultOf(result), ...(errorText && { errorText }) });
    }
  }

  /**
   * Removes the run from the active ones. Questions and approvals that still wait are refused, so that their cards
   * disappear.
   */
  release(): void {
    const { run } = this.#order;
    if (!this.#runs.isRegistered(run)) return;
    this.#runs.release(run);
    void run.changes?.end();
    run.clock?.end(run.durablePending === true);
    const { services, permissions, questions, plans } = this.#needs;
    for (const service of [permissions, questions, plans]) service.clearSessionPending(run.sessionId);
    quietly("隐藏电脑操作提示", () => services.hooks.hideComputerUseOverlay(run.sessionId));
  }

  /** Handles a failure that the adapter has reported. The transcript shows it, so pages get no separate error. */
  #reportedFailure(failed: SDKAssistantMessage, result: QueryResult): void {
    const { run } = this.#order;
    const { error: _, ...reply } = failed;
    // If the failed answer has some text already, that stays as an ordinary reply.
    if (reply.message.content.some((block) => block.type === "text" && block.text.trim())) {
      run.keep(reply);
      publishMessage(reply, run, this.#context.emit);
    }
    const failure = reportedFailure(failed);
    const refusal = readRefusal(failed.error?.message ?? "");
    if (refusal && needsPerson(refusal)) this.#order.reporter.holdQueue();
    this.#close({}, failure, result);
    console.log(`[Agent 编排] 已保存 TypedError 消息: ${failure.code} - ${failure.record._errorTitle}`);
    publishMessage(failure.record, run, this.#context.emit);
    this.#complete({ errorText: failure.text });
  }

  #fail(failure: RunFailure, details: RunEndDetails): void {
    this.#close({}, failure);
    this.#order.reporter.failed(failure.text, this.#order.run.runGeneration);
    this.#complete({ ...details, errorText: failure.text });
  }

  #close(changes: Partial<AgentSessionMeta>, failure?: RunFailure, result?: QueryResult): void {
    const { sessions } = this.#needs;
    const { run } = this.#order;
    const { sessionId } = run;
    quietly("记录改动的文件", () => {
      const record = run.keepChangedFiles();
      if (record) publishMessage(record, run, this.#context.emit);
    });
    quietly("保存部分执行结果", () => run.save());
    if (failure) quietly("保存错误消息", () => sessions.appendSDKMessages(sessionId, [failure.record]));
    const forgotten = failure && this.#hasOutgrownMemory(failure, result) ? { sdkSessionId: undefined } : {};
    const untaken = result?.subtype === "paused" ? {} : endUntaken(this.#order.input, sessions);
    const over = this.#isOver(failure) ? { durablePending: false, durableInput: undefined } : untaken;
    const status = over.durablePending === false ? this.#delegationStatus(failure, result) : {};
    if (!this.#isDeleting()) {
      quietly("更新会话状态", () =>
        sessions.updateAgentSessionMeta(sessionId, { ...changes, ...forgotten, ...over, ...status }),
      );
    }
    this.release();
  }

  /**
   * Whether nothing is left to resume. If the agent's process has died just after it had finished, the run's record has
   * the answer, which the resumed run brings.
   */
  #isOver(failure: RunFailure | undefined): boolean {
    return this.#order.run.durablePending === false && failure?.code !== PROCESS_EXIT_CODE;
  }

  /**
   * A delegated session gets its end together with that of its run. After a crash in between, its parent would take a
   * finished task for an interrupted one. Who stops it writes that down, and it may have been continued since.
   */
  #delegationStatus(failure?: RunFailure, result?: QueryResult): Partial<AgentSessionMeta> {
    const { delegationStatus } = this.#needs.sessions.getAgentSessionMeta(this.#order.run.sessionId) ?? {};
    if (delegationStatus !== "running" || this.isGivenUp()) return {};
    const hasFailed = failure || (result && describeFailedResult(result));
    return { delegationStatus: hasFailed ? "failed" : "completed" };
  }

  /**
   * Whether the agent loop's memory of the conversation has become too long for the model. It is dropped then, and the
   * next message brings the recent history along. If only the summary has failed, the memory stays: the next attempt
   * may succeed.
   */
  #hasOutgrownMemory({ code }: RunFailure, result: QueryResult | undefined): boolean {
    const hasFailedSummary = result?.compaction === "failed" || isCompactCommand(this.#order.input.userMessage);
    return code === CONTEXT_FULL_CODE && !hasFailedSummary;
  }

  #complete(details: RunEndDetails): void {
    const { run, reporter, message, input } = this.#order;
    const { sessionId, startedAt, runGeneration } = run;
    const readMessages = () => this.#needs.sessions.messagesSince(sessionId, message.uuid ?? input.userMessageUuid);
    reporter.ended(readMessages, { startedAt, runGeneration, ...details });
  }

  /** Offers to carry out a plan that nobody has approved yet. */
  #suggestPlan(): void {
    const { run } = this.#order;
    if (!run.beganPlanning || !run.isPlanning || run.hasPreparedWorkflow) return;
    if (isTrivialTitleMessage(this.#order.input.userMessage)) return;
    this.#context.emit({ kind: "sdk_message", message: { type: "prompt_suggestion", suggestion: PLAN_SUGGESTION } });
    console.log("[Agent 编排] Plan 模式：已注入计划确认建议");
  }

  #isDeleting(): boolean {
    return this.#needs.sessions.isAgentSessionDeleting(this.#order.run.sessionId);
  }
}

function isEmpty({ subtype, terminalReason, hasVisibleMessages }: QueryResult): boolean {
  return !hasVisibleMessages && subtype !== "paused" && terminalReason !== "restored_completion";
}

function resultOf(result: QueryResult | undefined): RunEndDetails {
  return result?.subtype ? { resultSubtype: result.subtype, resultErrors: result.errors } : {};
}

/** The error for callers that wait for the run. Some results say only by their subtype that the work was not done. */
function describeFailedResult({ subtype, errors }: QueryResult): string | undefined {
  if (!subtype?.startsWith("error")) return undefined;
  return errors?.[0] ?? `Agent 本轮异常结束（${subtype}）`;
}
