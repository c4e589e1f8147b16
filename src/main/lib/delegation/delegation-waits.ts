// Lets a parent wait for its children, without polling. When the time is up, the children go on running. The wait also
// ends if a child asks something, since the parent may be the only one who can answer.
import type { DelegationBlockedEvent } from "@velmora/shared/types/agent-stream.ts";
import type { Parent } from "./delegation-context.ts";
import {
  DEFAULT_DELEGATION_WAIT_SECONDS,
  type DelegationRecord,
  MAX_DELEGATION_WAIT_SECONDS,
} from "./delegation-records.ts";
import { getDelegationResult, getDelegationSummary, getLiveRecord, listLiveRecords } from "./delegation-views.ts";
import { findUntoldEnds } from "./told-ends.ts";

export interface WaitRequest {
  /** If absent or empty, all running children, and those that have ended since their parent was last told. */
  delegationIds?: readonly string[];
  mode?: "all" | "any";
  minCompleted?: number;
  timeoutSeconds?: number;
}

export async function waitForDelegations(parent: Parent, request: WaitRequest, signal?: AbortSignal) {
  const ids = request.delegationIds?.length ? request.delegationIds : await listAwaited(parent);
  const { live, settled } = resolveWaitTargets(parent, ids);
  const targets = live.length + settled.length;
  if (targets === 0) return { delegations: [], note: NOTHING_RUNS };

  const mode = request.mode ?? "all";
  const wanted = mode === "all" ? targets : clamp(request.minCompleted ?? 1, 1, targets);
  const seconds = clamp(request.timeoutSeconds ?? DEFAULT_DELEGATION_WAIT_SECONDS, 0, MAX_DELEGATION_WAIT_SECONDS);
  const end = await waitForLiveRecords(parent, live, seconds, wanted - settled.length, signal);

  const views = [...live.map((record) => getDelegationSummary(parent, record)), ...settled];
  const runningCount = views.filter((view) => view.status === "running").length;
  const completedCount = views.filter((view) => view.status === "completed").length;
  const unfinishedCount = views.length - runningCount - completedCount;
  const status = end === "completed" && unfinishedCount > 0 ? "ended" : end;
  const counts = { completedCount, ...(unfinishedCount > 0 && { unfinishedCount }), runningCount };
  return { status, ...(status === "question" && { note: HOW_TO_ANSWER }), mode, ...counts, delegations: views };
}

const NOTHING_RUNS =
  "没有正在运行的子会话，已经结束的也都告诉过你了。要再读一遍结果，用 get_delegation_results 按 delegationId 读取。";

export const HOW_TO_ANSWER =
  "有子会话停下来等待回答，内容见它的 pendingBlockedEvents。你知道答案，就用 answer_delegation_question 回答，再继续等待；应当由用户决定的，不要代答，直接继续等待：用户能在子会话里看到并回答。同一个问题不会再次打断等待。";

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/**
 * A delegation that isn't in memory has no run, whatever its session's record says, so there is nothing to wait for.
 */
function resolveWaitTargets(parent: Parent, ids: readonly string[]) {
  const live = [];
  const settled = [];
  for (const id of ids) {
    const record = getLiveRecord(parent, id);
    if (record) live.push(record);
    else settled.push(getDelegationResult(parent, id));
  }
  return { live, settled };
}

/** All that run, and all that have ended without the parent knowing it, also before the program was started. */
async function listAwaited(parent: Parent): Promise<string[]> {
  const children = parent.delegations
    .childrenOf(parent.sessionId)
    .sort((one, other) => one.createdAt - other.createdAt);
  const untold = (await findUntoldEnds(parent, children)).map(({ sourceDelegationId }) => sourceDelegationId!);
  const live = listLiveRecords(parent).filter((record) => isRunning(record) || untold.includes(record.delegationId));
  return [...new Set([...live.map(({ delegationId }) => delegationId), ...untold])];
}

/**
 * Questions that have already ended a wait. Each does so only once, so that a parent can go on waiting if it leaves the
 * answer to the person.
 */
const toldQuestions = new WeakSet<DelegationBlockedEvent>();

const newQuestions = ({ blockedEvents }: DelegationRecord) =>
  blockedEvents.filter((event) => !event.resolved && !toldQuestions.has(event));

const isRunning = ({ status }: DelegationRecord) => status === "running";

/** Waits until `wanted` of the records have ended or one of them asks something. Rejects if the call is aborted. */
export async function waitForLiveRecords(
  { delegations: { questionListeners } }: Parent,
  records: readonly DelegationRecord[],
  seconds: number,
  wanted: number,
  signal?: AbortSignal,
): Promise<"completed" | "timeout" | "question"> {
  const running = records.filter(isRunning);
  let missing = wanted - (records.length - running.length);
  if (missing <= 0) return "completed";
  signal?.throwIfAborted();

  const { promise, resolve, reject } = Promise.withResolvers<"completed" | "timeout" | "question">();
  for (const { completion } of running) void completion.promise.then(() => --missing <= 0 && resolve("completed"));
  const hearQuestion = (record: DelegationRecord) => {
    if (running.includes(record) && newQuestions(record).length > 0) resolve("question");
  };
  questionListeners.add(hearQuestion);
  running.forEach(hearQuestion);
  const timer = setTimeout(resolve, seconds * 1000, "timeout");
  const abort = () => reject(signal?.reason);
  signal?.addEventListener("abort", abort);
  try {
    const end = await promise;
    if (end === "question") for (const event of running.flatMap(newQuestions)) toldQuestions.add(event);
    return end;
  } finally {
    questionListeners.delete(hearQuestion);
    clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
  }
}
