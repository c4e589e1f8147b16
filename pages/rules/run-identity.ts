// Which run an event belongs to. Runs are compared by their generation, or by their start time if one of them has none.
import { freshRunState, type RunState, type ToldRun } from "./run-state.ts";

export interface RunIdentity {
  startedAt?: number;
  runGeneration?: number;
}

export function isRunAtOrAfter(a: RunIdentity, b: RunIdentity): boolean {
  if (a.runGeneration !== undefined && b.runGeneration !== undefined) return a.runGeneration >= b.runGeneration;
  return a.startedAt !== undefined && b.startedAt !== undefined && a.startedAt >= b.startedAt;
}

export function isEventOfCurrentRun(state: RunIdentity | undefined, event: RunIdentity): boolean {
  if (!state) return true;
  if (state.runGeneration !== undefined && event.runGeneration !== undefined) {
    return state.runGeneration === event.runGeneration;
  }
  return state.startedAt === undefined || (event.startedAt !== undefined && event.startedAt >= state.startedAt);
}

/** Whether a piece of the conversation belongs to another run than the known one. If that isn't clear, it doesn't. */
export function isOfAnotherRun(state: RunIdentity | undefined, piece: RunIdentity): boolean {
  if (!state) return false;
  if (state.runGeneration !== undefined && piece.runGeneration !== undefined) {
    return state.runGeneration !== piece.runGeneration;
  }
  return state.startedAt !== undefined && piece.startedAt !== undefined && state.startedAt !== piece.startedAt;
}

/** Whether the start of a run by somebody else (a bot, a scheduled task, the phone) is new to this page. */
export function shouldApplyExternalRunStart(
  state: RunState | undefined,
  startedAt: number,
  runGeneration?: number,
): boolean {
  if (state?.startedAt === undefined) return true;
  const [known, given] =
    state.runGeneration !== undefined && runGeneration !== undefined
      ? [state.runGeneration, runGeneration]
      : [state.startedAt, startedAt];
  if (known === given) return state.running && !state.backgroundWaiting;
  return known < given;
}

/** Takes over a run that had already begun when this page started to listen. */
export function mergeRunStarted(
  state: RunState | undefined,
  run: ToldRun,
  lastCompleted: RunIdentity | undefined,
): RunState | undefined {
  if (lastCompleted && isRunAtOrAfter(lastCompleted, run)) return state;
  if (state && isRunAtOrAfter(state, run)) return adoptGeneration(state, run);
  return freshRunState(state, run);
}

/**
 * Applies the event that a run has begun. If the run is older than the known one, or already known, nothing changes.
 */
export function applyRunStart(state: RunState | undefined, run: ToldRun): RunState {
  if (state) {
    const { startedAt, runGeneration } = state;
    if (runGeneration !== undefined && run.runGeneration !== undefined && runGeneration >= run.runGeneration) {
      return state;
    }
    if (state.running && runGeneration === undefined && startedAt === run.startedAt) return adoptGeneration(state, run);
    if (run.runGeneration === undefined && startedAt !== undefined && run.startedAt !== undefined) {
      if (startedAt > run.startedAt || (startedAt === run.startedAt && state.running)) return state;
    }
  }
  return freshRunState(state, run);
}

function adoptGeneration(state: RunState, run: RunIdentity): RunState {
  if (state.runGeneration !== undefined || run.runGeneration === undefined || state.startedAt !== run.startedAt) {
    return state;
  }
  return { ...state, runGeneration: run.runGeneration };
}
