// A core for the test beside it: starts agent processes with a program each, and tells the programs' ids.
import { join } from "node:path";
import type { Child, Utility } from "../host/host.ts";
import { utility } from "../host/utility/utility.ts";
import { withProcessStarter } from "../main/lib/run/process-starter.ts";

const ENTRY = join(import.meta.dirname, "../host/utility/test-process.ts");

export interface Started {
  child: Child;
  ended: Promise<unknown>;
  program: number;
}

/** `own` are the processes that the core has started itself. */
export function openBusyCore(): { start(): Promise<Started>; own: Child[] } {
  const own: Child[] = [];
  const fork: Utility["fork"] = (...args) => own[own.push(utility.fork(...args)) - 1]!;
  const busy = withProcessStarter({ ...utility, fork }, 1);
  return {
    own,
    async start() {
      const child = busy.fork(ENTRY, { name: "test", env: process.env as Record<string, string> });
      const ended = new Promise((resolve) => child.on("exit", resolve));
      const [mine, theirs] = utility.createChannel();
      const program = new Promise<number>((resolve) => mine.on("message", (value) => resolve(value as number)));
      mine.start();
      child.post("take this", [theirs]);
      mine.post("start a program");
      return { child, ended, program: await program };
    },
  };
}

if (import.meta.main) {
  const core = openBusyCore();
  for (let count = 0; count < 3; count++) console.log((await core.start()).program);
}
