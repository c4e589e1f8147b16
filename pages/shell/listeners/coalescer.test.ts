import type { AgentStreamEvent } from "@velmora/shared/types/agent-stream.ts";
import { beforeEach, expect, it, vi } from "vitest";
import { createStreamEventCoalescer } from "./coalescer.ts";

const delta = (text: string, { uuid = "m1", sessionId = "a", runStartedAt = 1 } = {}): AgentStreamEvent => ({
  sessionId,
  payload: {
    kind: "sdk_delta",
    delta: {
      uuid,
      runStartedAt,
      runGeneration: 1,
      session_id: "",
      deltas: [{ type: "text_delta", contentIndex: 0, delta: text }],
    },
  },
});
const partial: AgentStreamEvent = {
  sessionId: "a",
  payload: {
    kind: "sdk_message",
    message: { type: "assistant", _partial: true, parent_tool_use_id: null, message: { content: [] } },
  },
};
const resumed: AgentStreamEvent = {
  sessionId: "a",
  payload: { kind: "velmora_event", event: { type: "run_stopped" } },
};

let released: string[];
let frame: (() => void) | null;

function start() {
  return createStreamEventCoalescer({
    dispatch: ({ sessionId, payload }) => {
      const text =
        payload.kind === "sdk_delta"
          ? payload.delta.deltas.map((piece) => "delta" in piece && piece.delta).join("")
          : payload.kind;
      released.push(`${sessionId}:${text}`);
    },
    requestFrame: (release) => {
      frame = release;
      return 1;
    },
    cancelFrame: () => {
      frame = null;
    },
  });
}

beforeEach(() => {
  vi.useFakeTimers();
  released = [];
  frame = null;
  return () => vi.useRealTimers();
});

it("joins the pieces of a message until the next frame, separately for each session", () => {
  const coalescer = start();
  for (const text of ["1", "2", "3"]) {
    coalescer.push(delta(text));
    coalescer.push(delta(text, { sessionId: "b" }));
  }
  expect(released).toEqual([]);
  frame!();
  expect(released).toEqual(["a:123", "b:123"]);
  vi.runAllTimers();
  expect(released).toHaveLength(2);
});

it("never changes the order of a session's events", () => {
  const coalescer = start();
  coalescer.push(delta("1"));
  coalescer.push(delta("2", { uuid: "m2" }));
  coalescer.push(delta("3", { uuid: "m2", runStartedAt: 2 }));
  coalescer.push(resumed);
  expect(released).toEqual(["a:1", "a:2", "a:3", "a:velmora_event"]);
});

it("drops a preview that was replaced by a newer piece", () => {
  const coalescer = start();
  coalescer.push(partial);
  coalescer.push(delta("1"));
  frame!();
  expect(released).toEqual(["a:1"]);
});

it("waits at most 100 ms if there is no frame, and drops events after `clear`", () => {
  const coalescer = start();
  coalescer.push(delta("1"));
  vi.advanceTimersByTime(100);
  expect(released).toEqual(["a:1"]);
  coalescer.push(delta("2"));
  coalescer.clear("a");
  expect(frame).toBeNull();
  vi.runAllTimers();
  expect(released).toEqual(["a:1"]);
});
