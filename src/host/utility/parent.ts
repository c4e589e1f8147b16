// The other side of `Utility.fork`: connects the started process with the core.
import type { ChildProcess } from "node:child_process";
import { subscribe } from "node:diagnostics_channel";
import type { Port } from "../host.ts";
import { createProcessLink, type Frame } from "./process-link.ts";
import { killProcessTree } from "./process-tree.ts";

export interface Parent {
  post(value: unknown, ports?: Port[]): void;
}

/**
 * Null if the process was started by hand. Messages that came earlier are delivered now. `onLost` is called when the core
 * has died. This process is killed when that returns, so it can only do what needs no waiting.
 */
export function connectToParent(
  onMessage: (value: unknown, ports: Port[]) => void,
  onLost: () => void = () => {},
): Parent | null {
  if (!process.send) return null;
  const send = (frame: Frame) => void process.send?.(frame, undefined, undefined, () => {});
  const link = createProcessLink("utility", send, onMessage);
  process.on("message", (frame) => link.receive(frame as Frame));
  process.on("uncaughtExceptionMonitor", (error) => {
    send({ kind: "fatal", name: error.name, message: error.message, stack: error.stack });
  });
  // Reports each program that is started here, since it may have its own process group: if this process is killed, only
  // the core can end it.
  subscribe("child_process", (message) => {
    const program = (message as { process: ChildProcess }).process;
    const tell = (isRunning: boolean) => send({ kind: "program", pid: program.pid!, isRunning });
    program.once("spawn", () => tell(true)).once("exit", () => tell(false));
  });
  outliveConsole();
  // Ends with the core, since nobody needs the work any more or could stop it.
  process.on("disconnect", () => {
    try {
      onLost();
    } finally {
      killProcessTree(process.pid);
    }
  });
  return { post: link.post };
}

/**
 * On Windows, this process also gets Ctrl+C and the end of the console. These are ignored, since the core quits in
 * order and ends this process. On other systems it has its own process group.
 */
export function outliveConsole(target: Pick<NodeJS.Process, "on"> = process, platform = process.platform): void {
  if (platform === "win32") for (const signal of ["SIGINT", "SIGHUP"] as const) target.on(signal, () => {});
}
