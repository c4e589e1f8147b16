// Two connected ports in the same process. `process-link.ts` connects ports in different processes with these.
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
      // Added here and not earlier, because Node.js starts a port when there is a listener.
      port.on("message", (value) => events.emit("message", value));
      port.unref();
    },
    close: () => port.close(),
    on: events.on.bind(events) as Port["on"],
  };
}
