// Sends messages and any number of ports through the connection between two processes. Both sides use this code. If a
// port is sent, it stays here and passes its messages on to a new one on the other side.
import type { Port } from "../host.ts";
import { createPortPair } from "./port.ts";

export type Frame =
  | { kind: "message"; value: unknown; ports: string[] }
  | { kind: "port"; id: string; value: unknown }
  | { kind: "close"; id: string }
  /** The process has started a program, or that program has ended. */
  | { kind: "program"; pid: number; isRunning: boolean }
  | { kind: "fatal"; name: string; message: string; stack?: string };

export interface ProcessLink {
  post(value: unknown, ports?: Port[]): void;
  receive(frame: Frame): void;
  /** Called when the other process has ended: closes all ports that were sent. */
  end(): void;
}

export function createProcessLink(
  side: "core" | "utility",
  send: (frame: Frame) => void,
  onMessage: (value: unknown, ports: Port[]) => void,
): ProcessLink {
  const relays = new Map<string, Port>();
  let lastId = 0;

  function relay(id: string, port: Port): void {
    relays.set(id, port);
    port.on("message", (value) => send({ kind: "port", id, value }));
    port.on("close", () => {
      if (relays.delete(id)) send({ kind: "close", id });
    });
    port.start();
  }

  function accept(id: string): Port {
    const [outer, inner] = createPortPair();
    relay(id, inner);
    return outer;
  }

  return {
    post(value, ports = []) {
      const ids = ports.map(() => `${side}-${++lastId}`);
      send({ kind: "message", value, ports: ids });
      for (const [index, port] of ports.entries()) relay(ids[index]!, port);
    },
    receive(frame) {
      if (frame.kind === "message") onMessage(frame.value, frame.ports.map(accept));
      else if (frame.kind === "port") relays.get(frame.id)?.post(frame.value);
      else if (frame.kind === "close") {
        const port = relays.get(frame.id);
        relays.delete(frame.id);
        port?.close();
      }
    },
    end() {
      const ports = [...relays.values()];
      relays.clear();
      for (const port of ports) port.close();
    },
  };
}
