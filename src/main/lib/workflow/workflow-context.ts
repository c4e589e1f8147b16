// Which workflow runs are live. The start of the program loads only this file.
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
  /** Set before we ourselves end the run, so that the end of its steps isn't taken for their failure. */
  stopping: boolean;
  /** Resolves when the run has left `liveRuns`. */
  done: Promise<void>;
}

/** A run is in here exactly while its driver runs. */
export const liveRuns = new Map<string, LiveWorkflowRun>();

/** By run id: why a run came to rest, where its files don't tell, as when they can't be written. Until it is resumed. */
export const pauseReasons = new Map<string, string>();

let isHeld = false;
/** By session: whether another change has come since the last push. */
const recentlyPushed = new Map<string, boolean>();

export function connectWorkflows(events: AgentServices["events"]): void {
  allowWorkflows();
  events.on((sessionId, payload) => {
    const live = payload.kind === "velmora_event" && REQUEST_EVENT.test(payload.event.type) && liveRunOfStep(sessionId);
    if (live) notifyChangedSoon(live.run.input.sessionId);
  });
}

/** Only a person's own conversation with the main agent has workflows. */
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

/** The first of many changes is pushed at once, the others together, and the last one always. */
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

/** The engine then pauses or stops the steps that are in flight. */
export function abortRun(live: LiveWorkflowRun, reason: "interrupted" | "user"): void {
  live.stopping = true;
  live.controller.abort(reason);
}

/** At quit and at a sign-out. A run that is still being compiled stays paused too, and none begins until they are allowed. */
export function interruptAllWorkflows(): void {
  isHeld = true;
  for (const live of liveRuns.values()) abortRun(live, "interrupted");
}

export function allowWorkflows(): void {
  isHeld = false;
}

export const mayBeginRuns = () => !isHeld;
