import type { AssistantDelta, SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentStreamEvent } from "@velmora/shared/types/agent-stream.ts";
import { expect, test } from "vitest";
import { AgentStreamForwarder } from "./stream-forwarder.ts";

/** A clock that moves when the test says so. */
function openForwarder() {
  let now = 10_000;
  let timers: { at: number; callback: () => void }[] = [];
  const forwarder = new AgentStreamForwarder({
    now: () => now,
    schedule(callback, delay) {
      const timer = { at: now + delay, callback };
      timers.push(timer);
      return timer;
    },
    cancel(timer) {
      timers = timers.filter((candidate) => candidate !== timer);
    },
  });
  const sent: [at: number, what: string][] = [];
  const send = ({ payload }: AgentStreamEvent) => {
    const what = payload.kind === "sdk_delta" ? payload.delta.deltas.map(textOf).join("") : payload.kind;
    sent.push([now - 10_000, what]);
  };
  const wait = (ms: number) => {
    const end = now + ms;
    for (;;) {
      const due = timers.filter(({ at }) => at <= end).sort((a, b) => a.at - b.at)[0];
      if (!due) break;
      now = Math.max(now, due.at);
      timers = timers.filter((timer) => timer !== due);
      due.callback();
    }
    now = end;
  };
  return { forwarder, sent, send, wait };
}

function textOf(delta: AssistantDelta): string {
  return delta.type === "text_delta" ? delta.delta : "";
}

function delta(text: string, uuid = "a1", runGeneration = 1): AgentStreamEvent {
  const deltas: AssistantDelta[] = [{ type: "text_delta", contentIndex: 0, delta: text }];
  return {
    sessionId: "s1",
    payload: { kind: "sdk_delta", delta: { uuid, deltas, session_id: "x", runStartedAt: 1, runGeneration } },
  };
}

const whole: AgentStreamEvent = {
  sessionId: "s1",
  payload: { kind: "sdk_message", message: { type: "assistant" } as SDKMessage },
};
const partial: AgentStreamEvent = {
  sessionId: "s1",
  payload: { kind: "sdk_message", message: { type: "assistant", _partial: true } as SDKMessage },
};

test.each([
  [true, 50],
  [false, 250],
])("with foreground %s, pieces go out every %i ms and none is lost", (foreground, interval) => {
  const { forwarder, sent, send, wait } = openForwarder();
  const written = Array.from({ length: 100 }, (_, index) => String.fromCharCode(0x4e00 + index));
  for (const text of written) {
    forwarder.forward(delta(text), send, foreground);
    wait(10);
  }
  wait(interval);
  expect(sent.map(([, text]) => text).join("")).toBe(written.join(""));
  const gaps = sent.slice(1).map(([at], index) => at - sent[index]![0]);
  expect(Math.min(...gaps)).toBeGreaterThanOrEqual(interval);
  expect(sent.length).toBeLessThanOrEqual(1000 / interval + 2);
});

test("a whole message follows the pieces before it at once", () => {
  const { forwarder, sent, send, wait } = openForwarder();
  forwarder.forward(delta("a"), send, false);
  wait(1);
  forwarder.forward(delta("b"), send, false);
  forwarder.forward(whole, send, false);
  expect(sent).toEqual([
    [0, "a"],
    [1, "b"],
    [1, "sdk_message"],
  ]);
});

test("another message or another run is not mixed into the one before", () => {
  const { forwarder, sent, send, wait } = openForwarder();
  forwarder.forward(delta("a"), send, false);
  wait(1);
  for (const event of [delta("b"), delta("c", "a2"), delta("d", "a2", 2)]) forwarder.forward(event, send, false);
  expect(sent.map(([, text]) => text)).toEqual(["a", "b", "c"]);
  // A message that is sent as a whole isn't joined with pieces.
  forwarder.forward(partial, send, false);
  forwarder.forward(delta("e", "a2", 2), send, false);
  expect(sent.map(([, text]) => text)).toEqual(["a", "b", "c", "d", "sdk_message"]);
  forwarder.clear("s1");
  wait(1000);
  expect(sent).toHaveLength(5);
});
