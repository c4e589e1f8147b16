// Limits how often a page gets updates of an answer that is being written. Updates in between are joined, never
// dropped. All other events are sent at once, after the updates before them.
import type { AgentStreamDelta, AgentStreamEvent } from "@velmora/shared/types/agent-stream.ts";

const FOREGROUND_INTERVAL_MS = 50;
const BACKGROUND_INTERVAL_MS = 250;

type Send = (event: AgentStreamEvent) => void;

interface Pending {
  event: AgentStreamEvent;
  send: Send;
  timer: unknown;
}

export interface Timing {
  now(): number;
  schedule(callback: () => void, delayMs: number): unknown;
  cancel(timer: unknown): void;
}

const realTiming: Timing = {
  now: Date.now,
  schedule: (callback, delayMs) => setTimeout(callback, delayMs),
  cancel: (timer) => clearTimeout(timer as NodeJS.Timeout),
};

export class AgentStreamForwarder {
  readonly #timing: Timing;
  /** The event that waits for each session. */
  readonly #pending = new Map<string, Pending>();
  readonly #lastSentAt = new Map<string, number>();

  constructor(timing: Timing = realTiming) {
    this.#timing = timing;
  }

  /** `foreground` is true if the page shows this session. */
  forward(event: AgentStreamEvent, send: Send, foreground: boolean): void {
    const { sessionId } = event;
    if (!isPartial(event)) {
      this.promote(sessionId);
      this.clear(sessionId);
      send(event);
      return;
    }
    const pending = this.#pending.get(sessionId);
    if (pending) {
      const joined = join(pending.event, event);
      if (joined) {
        pending.event = joined;
        pending.send = send;
        return;
      }
      this.promote(sessionId);
    }
    this.#pending.set(sessionId, { event, send, timer: this.#schedule(sessionId, foreground) });
  }

  /** Called when the page begins or stops to show the session. */
  reprioritize(sessionId: string, foreground: boolean): void {
    const pending = this.#pending.get(sessionId);
    if (!pending) return;
    this.#timing.cancel(pending.timer);
    pending.timer = this.#schedule(sessionId, foreground);
  }

  /** Sends the waiting event now. */
  promote(sessionId: string): void {
    const pending = this.#pending.get(sessionId);
    if (!pending) return;
    this.#pending.delete(sessionId);
    this.#timing.cancel(pending.timer);
    this.#lastSentAt.set(sessionId, this.#timing.now());
    pending.send(pending.event);
  }

  /** Drops the waiting event, since its page no longer follows the session. */
  clear(sessionId: string): void {
    const pending = this.#pending.get(sessionId);
    if (pending) this.#timing.cancel(pending.timer);
    this.#pending.delete(sessionId);
    this.#lastSentAt.delete(sessionId);
  }

  #schedule(sessionId: string, foreground: boolean): unknown {
    const interval = foreground ? FOREGROUND_INTERVAL_MS : BACKGROUND_INTERVAL_MS;
    const sinceLast = this.#timing.now() - (this.#lastSentAt.get(sessionId) ?? 0);
    return this.#timing.schedule(() => this.promote(sessionId), Math.max(0, interval - sinceLast));
  }
}

function isPartial({ payload }: AgentStreamEvent): boolean {
  if (payload.kind === "sdk_message") return payload.message.type === "assistant" && payload.message._partial === true;
  return payload.kind === "sdk_delta";
}

/** Joins two events into one. Undefined if they belong to different messages or are of different kinds. */
function join({ payload: before }: AgentStreamEvent, event: AgentStreamEvent): AgentStreamEvent | undefined {
  const { payload: next } = event;
  if (before.kind === "sdk_delta" && next.kind === "sdk_delta" && continues(before.delta, next.delta)) {
    const deltas = [...before.delta.deltas, ...next.delta.deltas];
    return { ...event, payload: { kind: "sdk_delta", delta: { ...next.delta, deltas } } };
  }
  // A whole message contains all that came before, so it replaces the earlier event.
  return before.kind === "sdk_message" && next.kind === "sdk_message" ? event : undefined;
}

function continues(before: AgentStreamDelta, next: AgentStreamDelta): boolean {
  return (
    before.uuid === next.uuid &&
    before.runStartedAt === next.runStartedAt &&
    before.runGeneration === next.runGeneration
  );
}
