// What a page knows about a session's run, and how the run's events change it.
import type { AgentSessionSnapshot } from "@velmora/shared/types/agent-session.ts";
import type { RetryAttemptData } from "@velmora/shared/types/agent-stream.ts";
import type { SessionStreamEvent } from "./stream-events.ts";

export interface ContextCompactionStatus {
  status: "running" | "success" | "failed" | "noop";
  /** The compaction began after a complete turn, so the person already has the answer. */
  afterCompletedTurn?: boolean;
  summary?: string;
  message?: string;
}

export interface RetryStatus {
  phase: "scheduled" | "running" | "succeeded" | "exhausted" | "cancelled";
  /** When the current series of attempts began. The retry notice shows the time since then. */
  recoveryStartedAt?: number;
  currentAttempt?: number;
  maxAttempts?: number;
  reason?: string;
  /** The model's provider is busy, and gets the next request at this time. */
  busyUntil?: number;
  history?: RetryAttemptData[];
}

/** A session without a state is idle. */
export interface RunState {
  running: boolean;
  /** The last run ended while background tasks were still at work. */
  backgroundWaiting?: boolean;
  model?: string;
  /** `startedAt` and `runGeneration` identify the run. */
  startedAt?: number;
  runGeneration?: number;
  /** When its work would have begun if nothing had interrupted it, such as a pause or a question to the person. */
  countsFrom?: number;
  /** Set while the run waits for the person's answer. */
  waitsSince?: number;
  /** The context of the main agent's last turn: input, cache reads and cache writes. */
  inputTokens?: number;
  outputTokens?: number;
  cacheReadTokens?: number;
  cacheCreationTokens?: number;
  costUsd?: number;
  contextWindow?: number;
  /** `inputTokens` is what a compaction expects to have left. */
  contextUsageIsEstimated?: boolean;
  isCompacting?: boolean;
  /** The run only compacts the context, or does so after its last turn. Stays true while the outcome is shown. */
  compactInFlight?: boolean;
  contextCompaction?: ContextCompactionStatus;
  retrying?: RetryStatus;
  /** The run waits until the disk or share with this path answers. */
  awaitedFolder?: string;
}

export const IDLE_RUN: RunState = Object.freeze({ running: false });

const DEFAULT_MAX_ATTEMPTS = 3;

/** What the core tells of a run that has begun. */
export type ToldRun = Pick<RunState, "startedAt" | "runGeneration"> & Pick<AgentSessionSnapshot, "workedMs">;

/** The state of a run that has begun. */
export function freshRunState(
  previous: RunState | undefined,
  { startedAt, runGeneration, workedMs }: ToldRun,
): RunState {
  return {
    running: true,
    backgroundWaiting: false,
    startedAt,
    countsFrom: workedMs === undefined ? startedAt : Date.now() - workedMs,
    model: previous?.model,
    inputTokens: previous?.inputTokens,
    contextWindow: previous?.contextWindow,
    ...(runGeneration !== undefined && { runGeneration }),
  };
}

export function countWait(state: RunState, isWaiting: boolean, now: number): RunState {
  const { waitsSince, startedAt, countsFrom = startedAt } = state;
  if (isWaiting) return waitsSince === undefined ? { ...state, waitsSince: now } : state;
  if (waitsSince === undefined) return state;
  return { ...state, waitsSince: undefined, countsFrom: countsFrom && countsFrom + now - waitsSince };
}

/** A failed compaction stays until the next one or the next run, so that the person sees it. */
export function clearSettledCompaction(state: RunState): RunState {
  const status = state.contextCompaction?.status;
  if (status === "failed" && state.compactInFlight) return { ...state, compactInFlight: false };
  if (status !== "success" && status !== "noop") return state;
  const { contextCompaction: _settled, ...rest } = state;
  return { ...rest, compactInFlight: false };
}

export function clearSettledRetry(state: RunState): RunState {
  const cleared = clearSettledCompaction(state);
  if (!cleared.retrying) return cleared;
  const { retrying: _settled, ...rest } = cleared;
  return rest;
}

export function isSameRunRetry(state: RunState | undefined, event: { runStartedAt?: number }): boolean {
  return event.runStartedAt === undefined || event.runStartedAt === state?.startedAt;
}

const SUMMARY_FIELDS = [
  "running",
  "backgroundWaiting",
  "inputTokens",
  "outputTokens",
  "cacheReadTokens",
  "cacheCreationTokens",
  "contextWindow",
  "contextUsageIsEstimated",
  "isCompacting",
] as const satisfies readonly (keyof RunState)[];

/**
 * Whether a summary of the run is unchanged for those who show it: the context meter and the cards of delegated
 * sessions.
 */
export function sameRunSummary(a: RunState, b: RunState): boolean {
  return SUMMARY_FIELDS.every((field) => a[field] === b[field]);
}

/** What is kept of a finished run: the values for the context meter, or undefined if there are none. */
export function reduceFinishedRun(state: RunState): RunState | undefined {
  const { contextCompaction } = state;
  if (state.inputTokens === undefined) return contextCompaction && { running: false, contextCompaction };
  return {
    running: false,
    inputTokens: state.inputTokens,
    outputTokens: state.outputTokens,
    cacheReadTokens: state.cacheReadTokens,
    cacheCreationTokens: state.cacheCreationTokens,
    contextWindow: state.contextWindow,
    contextUsageIsEstimated: state.contextUsageIsEstimated,
    model: state.model,
    contextCompaction,
  };
}

export function reduceRunState(state: RunState, event: SessionStreamEvent, now: () => number = Date.now): RunState {
  switch (event.type) {
    case "tool_start":
      return clearSettledRetry(state);
    case "tool_result":
    case "task_started":
    case "task_progress":
    case "task_notification":
    case "thinking_tokens":
      return clearSettledCompaction(state);
    case "run_resumed":
      return { ...clearSettledCompaction(state), running: true, backgroundWaiting: false };
    case "usage_update":
      return updateUsage(clearSettledCompaction(state), event.usage);
    case "complete":
      return completeRun(state, event.usage);
    case "compacting":
      return {
        ...state,
        isCompacting: true,
        // After a compaction in the middle of a turn, the agent goes on working.
        compactInFlight: state.compactInFlight === true || event.afterCompletedTurn === true,
        contextCompaction: { status: "running", afterCompletedTurn: event.afterCompletedTurn },
      };
    case "compact_complete":
      return finishCompaction(state, event);
    case "folder_awaited":
      return { ...state, awaitedFolder: event.path };
    default:
      return reduceRetry(state, event, now);
  }
}

type EventOf<Type extends SessionStreamEvent["type"]> = Extract<SessionStreamEvent, { type: Type }>;

function updateUsage(state: RunState, usage: EventOf<"usage_update">["usage"]): RunState {
  const next = { ...state };
  for (const field of ["inputTokens", "outputTokens", "cacheReadTokens", "cacheCreationTokens", "costUsd"] as const) {
    if (usage[field] !== undefined) next[field] = usage[field];
  }
  if (usage.inputTokens !== undefined) next.contextUsageIsEstimated = false;
  if (usage.contextWindow) next.contextWindow = Math.max(state.contextWindow ?? 0, usage.contextWindow);
  return sameFields(state, next) ? state : next;
}

function sameFields(a: RunState, b: RunState): boolean {
  return (Object.keys(b) as (keyof RunState)[]).every((field) => a[field] === b[field]);
}

/**
 * The result's counts are those of the whole run, so they are used only if the counts of the last turn are missing. After
 * a compaction, its estimate is newer than they are.
 */
function completeRun(state: RunState, usage: EventOf<"complete">["usage"]): RunState {
  const { retrying: _over, ...next } = state;
  if (usage?.costUsd !== undefined) next.costUsd = usage.costUsd;
  if (usage?.contextWindow) next.contextWindow = Math.max(state.contextWindow ?? 0, usage.contextWindow);

  const needsCounts = !state.inputTokens || state.inputTokens < 0;
  if (needsCounts && usage?.inputTokens !== undefined) {
    next.inputTokens = usage.inputTokens;
    next.outputTokens = usage.outputTokens;
    next.cacheReadTokens = usage.cacheReadTokens;
    next.cacheCreationTokens = usage.cacheCreationTokens;
    next.contextUsageIsEstimated = false;
  }
  return next;
}

function finishCompaction(state: RunState, event: EventOf<"compact_complete">): RunState {
  const next: RunState = {
    ...state,
    isCompacting: false,
    contextCompaction: { status: event.status, summary: event.summary, message: event.message },
  };
  if (!event.estimatedTokensAfter) return next;
  const { outputTokens: _out, cacheReadTokens: _read, cacheCreationTokens: _written, ...rest } = next;
  return { ...rest, inputTokens: event.estimatedTokensAfter, contextUsageIsEstimated: true };
}

function reduceRetry(state: RunState, event: SessionStreamEvent, now: () => number): RunState {
  const previous = state.retrying;
  const withRetry = (retrying: RetryStatus): RunState => ({ ...state, retrying });
  if (!("runStartedAt" in event) || !isSameRunRetry(state, event)) return state;
  switch (event.type) {
    case "retrying":
      return withRetry({
        phase: "scheduled",
        currentAttempt: event.attempt,
        maxAttempts: event.maxAttempts,
        reason: event.reason,
        busyUntil: event.busyUntil,
        history: event.attempt === 1 ? undefined : previous?.history,
        recoveryStartedAt: recoveryStart(previous, event.attempt, event.scheduledAt ?? now()),
      });
    case "retry_attempt":
      return withRetry({
        phase: "running",
        currentAttempt: event.attemptData.attempt,
        maxAttempts: event.maxAttempts ?? previous?.maxAttempts ?? DEFAULT_MAX_ATTEMPTS,
        reason: event.attemptData.reason,
        history: upsertRetryAttempt(previous?.history ?? [], event.attemptData),
        recoveryStartedAt: recoveryStart(previous, event.attemptData.attempt, event.attemptData.timestamp),
      });
    case "retry_cleared":
      return previous
        ? withRetry({
            phase: "succeeded",
            currentAttempt: event.attempt ?? previous.currentAttempt,
            maxAttempts: event.maxAttempts ?? previous.maxAttempts,
            recoveryStartedAt: previous.recoveryStartedAt,
          })
        : state;
    case "retry_failed":
      return withRetry({
        phase: "exhausted",
        currentAttempt: event.finalAttempt.attempt,
        maxAttempts: event.maxAttempts ?? previous?.maxAttempts ?? DEFAULT_MAX_ATTEMPTS,
        reason: event.finalAttempt.reason,
        history: upsertRetryAttempt(previous?.history ?? [], event.finalAttempt),
      });
    case "retry_cancelled":
      return withRetry({
        phase: "cancelled",
        currentAttempt: event.attempt,
        maxAttempts: event.maxAttempts,
        reason: event.reason ?? previous?.reason,
      });
    default:
      return state;
  }
}

/** When the current series of attempts began. The first attempt after a series that has ended begins a new one. */
function recoveryStart(previous: RetryStatus | undefined, attempt: number | undefined, begins: number): number {
  const isUnderWay = previous?.phase === "scheduled" || previous?.phase === "running";
  if (!previous || (attempt === 1 && !isUnderWay)) return begins;
  return previous.recoveryStartedAt ?? begins;
}

/** Updates an attempt in the history, or adds it. Its start time and its delay stay as they were first reported. */
export function upsertRetryAttempt(history: RetryAttemptData[], attempt: RetryAttemptData): RetryAttemptData[] {
  const index = history.findIndex((known) => known.attempt === attempt.attempt);
  const known = history[index];
  if (!known) return [...history, attempt];
  return history.with(index, { ...known, ...attempt, timestamp: known.timestamp, delaySeconds: known.delaySeconds });
}
