// Runs a part of the program in a separate process. `parent.ts` is the other side.
import { fork } from "node:child_process";
import { once } from "node:events";
import { Emitter } from "../emitter.ts";
import type { Child, Port, Utility } from "../host.ts";
import { NODE_FLAGS } from "../node-flags.ts";
import { createPortPair } from "./port.ts";
import { createProcessLink, type Frame } from "./process-link.ts";
import { killProcessGroup, killProcessTree } from "./process-tree.ts";

type ChildEvents = {
  spawn: () => void;
  message: (value: unknown, ports: Port[]) => void;
  exit: (code: number | null) => void;
  error: (error: Error) => void;
};

export const utility: Utility = { fork: forkUtility, createChannel: createPortPair };

function forkUtility(entry: string, { name, env, isSilent }: Parameters<Utility["fork"]>[1]): Child {
  const events = new Emitter<ChildEvents>();
  const output = isSilent ? "ignore" : "inherit";
  const child = fork(entry, [], {
    env,
    stdio: ["inherit", output, output, "ipc"],
    serialization: "advanced",
    execArgv: [...NODE_FLAGS, `--title=${name}`],
    // With its own process group, so that Ctrl+C doesn't reach it, and everything that it has started can be ended with
    // it.
    detached: process.platform !== "win32",
  });
  const link = createProcessLink(
    "core",
    (frame) => {
      // Ignores errors, since messages to a process that has ended are lost anyway.
      if (child.connected) child.send(frame, () => {});
    },
    (value, ports) => events.emit("message", value, ports),
  );
  const programs = new Set<number>();
  child.on("message", (frame) => {
    const received = frame as Frame;
    if (received.kind === "fatal") events.emit("error", fatalError(received));
    else if (received.kind === "program") programs[received.isRunning ? "add" : "delete"](received.pid);
    else link.receive(received);
  });
  child.on("spawn", () => events.emit("spawn"));
  child.on("error", (error) => events.emit("error", error));
  child.on("exit", async (code) => {
    if (child.pid !== undefined) killProcessGroup(child.pid);
    // Waits for the last messages of the process.
    if (child.connected) await once(child, "disconnect");
    for (const pid of programs) killProcessTree(pid);
    link.end();
    events.emit("exit", code);
  });

  return {
    pid: child.pid,
    post: link.post,
    kill() {
      if (child.pid !== undefined && child.exitCode === null && child.signalCode === null) killProcessTree(child.pid);
    },
    on: events.on.bind(events) as Child["on"],
  };
}

function fatalError({ name, message, stack }: Extract<Frame, { kind: "fatal" }>): Error {
  return Object.assign(new Error(message), { name, stack });
}
