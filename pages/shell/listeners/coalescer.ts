// Collects the small pieces of streamed text until the next frame, so that each session updates the page at most once
// per frame. Other events are applied immediately, after the collected ones of the same session.
import type { AgentStreamEvent } from "@velmora/shared/types/agent-stream.ts";
import { isCoalescibleStreamEvent, isSameDelta, mergeStreamEvents } from "../../rules/stream-events.ts";

export interface StreamEventCoalescer {
  push(event: AgentStreamEvent): void;
  /** Applies all collected events immediately. */
  flush(): void;
  /** Drops the collected events of the session. */
  clear(sessionId: string): void;
  dispose(): void;
}

interface CoalescerOptions {
  dispatch: (event: AgentStreamEvent) => void;
  requestFrame?: (release: () => void) => number;
  cancelFrame?: (frame: number) => void;
  /** The maximum delay in milliseconds, because a hidden window has no frames. */
  fallbackDelayMs?: number;
}

export function createStreamEventCoalescer({
  dispatch,
  requestFrame = requestAnimationFrame,
  cancelFrame = cancelAnimationFrame,
  fallbackDelayMs = 100,
}: CoalescerOptions): StreamEventCoalescer {
  const waiting = new Map<string, AgentStreamEvent>();
  let schedule: { frame: number; timer: ReturnType<typeof setTimeout> } | null = null;

  const cancelSchedule = () => {
    if (!schedule) return;
    cancelFrame(schedule.frame);
    clearTimeout(schedule.timer);
    schedule = null;
  };
  const releaseAll = () => {
    cancelSchedule();
    const events = [...waiting.values()];
    waiting.clear();
    for (const event of events) dispatch(event);
  };
  const releaseOne = (sessionId: string) => {
    const event = waiting.get(sessionId);
    waiting.delete(sessionId);
    if (event) dispatch(event);
  };

  return {
    push(event) {
      const { sessionId } = event;
      if (!isCoalescibleStreamEvent(event)) {
        releaseOne(sessionId);
        dispatch(event);
        return;
      }
      const pending = waiting.get(sessionId);
      if (pending?.payload.kind === "sdk_delta" && !isSameDelta(pending, event)) releaseOne(sessionId);
      const left = waiting.get(sessionId);
      waiting.set(sessionId, left ? mergeStreamEvents(left, event) : event);
      schedule ??= { frame: requestFrame(releaseAll), timer: setTimeout(releaseAll, fallbackDelayMs) };
    },
    flush: releaseAll,
    clear(sessionId) {
      waiting.delete(sessionId);
      if (waiting.size === 0) cancelSchedule();
    },
    dispose() {
      waiting.clear();
      cancelSchedule();
    },
  };
}
