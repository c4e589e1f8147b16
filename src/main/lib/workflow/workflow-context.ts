// The runs that are in progress. This is the only file of workflows that is loaded at start.
import type { AgentServices } from "../run/contracts.ts";
import { agentServices, sessionOf } from "../run/service-access.ts";
import { isMainAgent } from "../sessions/session-specialist.ts";
import type { RunProgress } from "./run-progress.ts";
import type { StoredWorkflowRun } from "./run-store.ts";

const PUSH_INTERVAL_MS = 100;
const REQUEST_EVENT = /^(permission|ask_user|exit_plan_mode)_(request|resolved)$/;

export interface LiveWorkflowRun {
  run: StoredWorkflowRun;
  controller: AbortController;
  progress: RunProgress;
  /** The ids of its step sessions. */
  children: Set<string>;
  /** Set before the program itself ends the run, so that the end of its steps doesn't count as their failure. */
  stopping: boolean;
  /** Resolves when the run has left `liveRuns`. */
  done: Promise<void>;
}

/** Contains a run exactly as long as its driver is working. */
export const liveRuns = new Map<string, LiveWorkflowRun>();

/**
 * Why a run was paused, by its id, if that isn't in its files, for instance because they can't be written. Kept until
 * the run is resumed.
 */
export const pauseReasons = new Map<string, string>();

let isHeld = false;
/** For each session with a recent update, whether something has changed since. */
const recentlyPushed = new Map<string, boolean>();

export function connectWorkflows(events: AgentServices["events"]): void {
  allowWorkflows();
  events.on((sessionId, payload) => {
    const live = payload.kind === "velmora_event" && REQUEST_EVENT.test(payload.event.type) && liveRunOfStep(sessionId);
    if (live) notifyChangedSoon(live.run.input.sessionId);
  });
}

/** Undefined unless the session is a person's own conversation with the main agent: only these have workflows. */
export function mainConversation(sessionId: string) {
  const session = sessionOf(sessionId);
  return session && isMainAgent(session) ? session : undefined;
}

export function liveRunOfStep(stepSessionId: string): LiveWorkflowRun | undefined {
  return [...liveRuns.values()].find(({ children }) => children.has(stepSessionId));
}

export function notifyChanged(sessionId: string): void {
  agentServices().tellWindows("workflow:changed", sessionId);
}

/** Tells the windows of a change. The first one is sent at once; those that follow closely are sent together. */
export function notifyChangedSoon(sessionId: string): void {
  const isResting = recentlyPushed.has(sessionId);
  recentlyPushed.set(sessionId, isResting);
  if (isResting) return;
  notifyChanged(sessionId);
  setTimeout(() => {
    const hasChanged = recentlyPushed.get(sessionId);
    recentlyPushed.delete(sessionId);
    if (hasChanged) notifyChangedSoon(sessionId);
  }, PUSH_INTERVAL_MS).unref();
}

/** Ends the run. The engine then pauses its steps, or stops them if the reason is "user". */
export function abortRun(live: LiveWorkflowRun, reason: "interrupted" | "user"): void {
  live.stopping = true;
  live.controller.abort(reason);
}

/** Pauses all runs, at quit and when the account signs out. No run starts until `allowWorkflows` is called. */
export function interruptAllWorkflows(): void {
  isHeld = true;
  for (const live of liveRuns.values()) abortRun(live, "interrupted");
}

export function allowWorkflows(): void {
  isHeld = false;
}

export const mayBeginRuns = () => !isHeld;
