import { Emitter } from "../emitter.ts";
import type { Child, Off, Port, Utility } from "../host.ts";
import { createPortPair } from "../utility/port.ts";
import { createProcessLink, type Frame, type ProcessLink } from "../utility/process-link.ts";
import type { Recorder } from "./fake-host.ts";

/** The inside of a process that was never started: a test plays its part. */
export interface FakeProcess {
  readonly entry: string;
  readonly options: { name: string; env: Record<string, string> };
  readonly killed: boolean;
  post(value: unknown, ports?: Port[]): void;
  onMessage(listener: (value: unknown, ports: Port[]) => void): Off;
  exit(code: number | null): void;
  fail(error: Error): void;
}

export interface FakeUtility extends Utility {
  readonly processes: FakeProcess[];
  /** Called for each new process before `fork` returns; throwing plays a failed start. */
  onFork: (inside: FakeProcess) => void;
}

export function createFakeUtility(record: Recorder): FakeUtility {
  const processes: FakeProcess[] = [];
  const utility: FakeUtility = {
    processes,
    onFork: () => {},
    createChannel: createPortPair,
    fork(entry, options) {
      record("utility.fork", entry, options);
      const { child, inside } = createProcessPair(entry, options, 10_000 + processes.length);
      processes.push(inside);
      utility.onFork(inside);
      return child;
    },
  };
  return utility;
}

function createProcessPair(entry: string, options: FakeProcess["options"], pid: number) {
  const outer = new Emitter<{
    spawn: () => void;
    message: (value: unknown, ports: Port[]) => void;
    exit: (code: number | null) => void;
    error: (error: Error) => void;
  }>();
  const inner = new Emitter<{ message: (value: unknown, ports: Port[]) => void }>();
  let running = true;
  let killed = false;

  // Frames cross as copies and later, as between real processes.
  const carry = (receiver: () => ProcessLink) => (frame: Frame) => {
    const copy = structuredClone(frame);
    setImmediate(() => {
      if (running) receiver().receive(copy);
    });
  };
  const core: ProcessLink = createProcessLink(
    "core",
    carry(() => utility),
    (value, ports) => outer.emit("message", value, ports),
  );
  const utility: ProcessLink = createProcessLink(
    "utility",
    carry(() => core),
    (value, ports) => inner.emit("message", value, ports),
  );

  function end(code: number | null): void {
    if (!running) return;
    running = false;
    core.end();
    utility.end();
    setImmediate(() => outer.emit("exit", code));
  }

  const child: Child = {
    pid,
    post: core.post,
    kill() {
      killed = true;
      end(null);
    },
    on: outer.on.bind(outer) as Child["on"],
  };
  const inside: FakeProcess = {
    entry,
    options,
    get killed() {
      return killed;
    },
    post: utility.post,
    onMessage: (listener) => inner.on("message", listener),
    // What was sent before the end still arrives.
    exit: (code) => void setImmediate(() => end(code)),
    fail: (error) => outer.emit("error", error),
  };
  setImmediate(() => outer.emit("spawn"));
  return { child, inside };
}
