// Which run an event belongs to. A run is known by its generation when both sides have one, else by its start time.
import { freshRunState, type RunState } from "./run-state.ts";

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

/** Whether a run that someone else started (a bot, a scheduled task, the phone) is news to this page. */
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

/** Takes over a run that was already under way when this page started to listen. */
export function mergeRunStarted(
  state: RunState | undefined,
  run: RunIdentity,
  lastCompleted: RunIdentity | undefined,
): RunState | undefined {
  if (lastCompleted && isRunAtOrAfter(lastCompleted, run)) return state;
  if (state && isRunAtOrAfter(state, run)) return adoptGeneration(state, run);
  return freshRunState(state, run.startedAt, run.runGeneration);
}

/** The same for the event that announces a run. An older or an already running one changes nothing. */
export function applyRunStart(state: RunState | undefined, run: RunIdentity): RunState {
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
  return freshRunState(state, run.startedAt, run.runGeneration);
}

function adoptGeneration(state: RunState, run: RunIdentity): RunState {
  if (state.runGeneration !== undefined || run.runGeneration === undefined || state.startedAt !== run.startedAt) {
    return state;
  }
  return { ...state, runGeneration: run.runGeneration };
}
