// Starts agent processes without holding the core. Whoever starts a process is held until the system gets to the new one, which
// takes long when many start together. So the core itself starts only the first few. All others are started by one more
// process (`src/utility/process-starter.ts`), which ends with the last of them. To start it takes a moment, too.
import { fileURLToPath } from "node:url";
import { Emitter } from "../../../host/emitter.ts";
import type { Child, Utility } from "../../../host/host.ts";

type Fork = Utility["fork"];
type StartedEvents = Record<"spawn" | "message", () => void> & {
  error: (error: Error) => void;
  exit: (code: number | null) => void;
};

/** What the starter is told about a process, or that it isn't needed any more. */
export type StarterOrder =
  | { kind: "start"; id: number; entry: string; options: Parameters<Fork>[1] }
  /** With the ports that the process gets. */
  | { kind: "post"; id: number; value: unknown }
  | { kind: "kill"; id: number }
  | { kind: "leave" };

/** What has become of a process. The last report is its exit, also if it couldn't be started. */
export type StarterReport = { id: number; error: Error } | { id: number; exitCode: number | null };

const ENTRY_PATH = fileURLToPath(new URL("../../../utility/process-starter.ts", import.meta.url));

const STARTED_BY_CORE = 3;

/** Processes that are started by the starter speak only through the ports that they get, and their id isn't known. */
export function withProcessStarter(utility: Utility, startedByCore = STARTED_BY_CORE): Utility {
  let running = 0;
  let starter: ReturnType<typeof openStarter> | undefined;

  function startHere(...args: Parameters<Fork>): Child {
    const child = utility.fork(...args);
    if (child.pid === undefined) return child;
    running++;
    child.on("exit", () => running--);
    return child;
  }

  return {
    ...utility,
    fork(...args) {
      if (running < startedByCore && !starter) return startHere(...args);
      starter ??= openStarter(utility, () => {
        starter = undefined;
      });
      return starter(...args);
    },
  };
}

/** `onEnd` is called when the last process has ended. The starter must not be used any more then. */
function openStarter(utility: Utility, onEnd: () => void): Fork {
  const started = new Map<number, Emitter<StartedEvents>>();
  let lastId = 0;
  const starter = utility.fork(ENTRY_PATH, {
    name: "Velmora Agent Starter",
    env: process.env as Record<string, string>,
  });
  const order = (value: StarterOrder, ports?: Parameters<Child["post"]>[1]) => starter.post(value, ports);

  function end(id: number, exitCode: number | null): void {
    const events = started.get(id);
    started.delete(id);
    if (started.size === 0) {
      onEnd();
      order({ kind: "leave" });
    }
    events?.emit("exit", exitCode);
  }
  // If the starter breaks, the host ends the processes that it has started.
  const endAll = () => {
    for (const id of started.keys()) end(id, null);
  };
  starter.on("exit", endAll);
  if (starter.pid === undefined) starter.on("error", endAll);
  starter.on("message", (value) => {
    const report = value as StarterReport;
    if ("error" in report) started.get(report.id)?.emit("error", report.error);
    else end(report.id, report.exitCode);
  });

  return (entry, options) => {
    const id = ++lastId;
    const events = new Emitter<StartedEvents>();
    started.set(id, events);
    order({ kind: "start", id, entry, options });
    return {
      pid: undefined,
      post: (value, ports) => order({ kind: "post", id, value }, ports),
      kill: () => order({ kind: "kill", id }),
      on: events.on.bind(events) as Child["on"],
    };
  };
}
