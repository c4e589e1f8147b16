// Two joined ends in one process. Ends that live in different processes are built from these (`process-link.ts`).
import { MessageChannel, type MessagePort } from "node:worker_threads";
import { Emitter } from "../emitter.ts";
import type { Port } from "../host.ts";

type PortEvents = { message: (value: unknown) => void; close: () => void };

export function createPortPair(): [Port, Port] {
  const { port1, port2 } = new MessageChannel();
  return [wrap(port1), wrap(port2)];
}

function wrap(port: MessagePort): Port {
  const events = new Emitter<PortEvents>();
  let started = false;
  port.on("close", () => events.emit("close"));
  port.unref();
  return {
    post: (value) => port.postMessage(value),
    start() {
      if (started) return;
      started = true;
      // Node.js starts a port as soon as somebody listens, so nobody may listen earlier.
      port.on("message", (value) => events.emit("message", value));
      port.unref();
    },
    close: () => port.close(),
    on: events.on.bind(events) as Port["on"],
  };
}
