import type { AgentStreamPayload } from "@velmora/shared/types/agent-stream.ts";
import { expect, test, vi } from "vitest";
import { createAgentEventBus } from "./event-bus.ts";

const PAYLOAD: AgentStreamPayload = { kind: "velmora_event", event: { type: "automation_graduated" } };

test("an event passes the middlewares in order and then reaches every handler, whoever fails", () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const bus = createAgentEventBus();
  const seen: string[] = [];
  const fail = () => {
    throw new Error("broken");
  };
  bus.use((_id, _payload, next) => {
    seen.push("first");
    next();
    // Delivered already: the event must not come a second time.
    fail();
  });
  bus.use(() => fail());
  bus.on(fail);
  const off = bus.on((id, payload) => seen.push(`${id} ${payload.kind}`));
  bus.emit("s1", PAYLOAD);
  expect(seen).toEqual(["first", "s1 velmora_event"]);

  off();
  bus.emit("s1", PAYLOAD);
  expect(seen).toHaveLength(3);
});

test("a middleware may keep an event back", () => {
  const bus = createAgentEventBus();
  const handler = vi.fn();
  bus.use(() => {});
  bus.on(handler);
  bus.emit("s1", PAYLOAD);
  bus.dispose();
  bus.emit("s1", PAYLOAD);
  expect(handler).not.toHaveBeenCalled();
});
