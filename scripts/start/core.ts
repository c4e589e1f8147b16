// Runs the core process, again and again while it asks for a relaunch.

import { type ChildProcess, spawn } from "node:child_process";
import { readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { NODE_FLAGS } from "../../src/host/node-flags.ts";
import { readStartState, START_DONE, type StartState, updateStartState } from "../../src/host/start-state.ts";
import { killProcessGroup } from "../../src/host/utility/process-tree.ts";
import { announce } from "./announce.ts";
import { keepSocketOf, withPageSocket } from "./page-socket.ts";

const STATE_FILE = /^start-(\d+)\.json$/;
/** One Ctrl+C may arrive twice: from the terminal, and passed on by npm. */
const SAME_WISH_MS = 1000;
/** Left to itself, the space for new objects grows beyond 100 MB during many runs, and stays so. */
const SMALL_YOUNG_HEAP = "--max-semi-space-size=8";

export interface CoreOptions {
  root: string;
  dataRoot: string;
  args: string[];
  env: NodeJS.ProcessEnv;
  /** Further variables, which aren't known before the core has started. It waits for them. */
  lateEnv: Promise<Record<string, string>>;
  /** What the first core finds in the start state. */
  state?: StartState;
  /** Called when the core has started completely. */
  onStartDone?(): void;
}

export interface Core {
  /** The exit code of the last run. */
  ended: Promise<number>;
  /** Returns the version that the program wants to continue with, after it has ended. */
  switchTo(): string | undefined;
  /** Asks the program to quit in order; the second call ends it at once. */
  stop(): void;
}

export function runCore({ root, dataRoot, args, env, lateEnv, state = {}, onStartDone }: CoreOptions): Core {
  removeForgottenStates(dataRoot);
  const stateFile = join(dataRoot, `start-${process.pid}.json`);
  writeFileSync(stateFile, JSON.stringify(state), { mode: 0o600 });
  const coreEnv = { ...env, VELMORA_START_STATE: stateFile };

  let core: ChildProcess;
  let stopping = 0;
  let switchTo: string | undefined;

  async function run(): Promise<number> {
    let nextArgs = args;
    for (;;) {
      core = startCore(root, nextArgs, coreEnv);
      core.on("message", (message) => message === START_DONE && onStartDone?.());
      keepSocketOf(core);
      const told = core;
      // The core may have ended already, for example because the program was already running. That isn't an error.
      lateEnv.then((variables) => told.connected && told.send(variables, () => {})).catch(() => told.kill());
      const [code, signal] = await endOf(core);
      // A core that was killed could not end its MCP servers, which belong to its group.
      if (signal && core.pid) killProcessGroup(core.pid);
      if (stopping) return 0;
      const { relaunch, hasQuit, ...wishes } = readStartState(coreEnv);
      switchTo = wishes.switchTo;
      if (!relaunch || switchTo) {
        if (hasQuit) return 0;
        if (signal) console.error(`The program was ended by ${signal}.`);
        return code ?? 1;
      }
      updateStartState({ relaunch: undefined, hasQuit: undefined }, coreEnv);
      nextArgs = relaunch;
    }
  }

  const ended = run().finally(() => rmSync(stateFile, { force: true }));
  return {
    ended,
    switchTo: () => switchTo,
    stop() {
      if (!stopping) {
        stopping = Date.now();
        // The core quits in order when it loses its start script. Unlike a signal, that works on every system.
        if (core.connected) core.disconnect();
        void announce("The program saves its work. Press Ctrl+C again to end it at once", () => ended);
      } else if (Date.now() - stopping > SAME_WISH_MS) {
        core.kill("SIGKILL");
      }
    },
  };
}

function startCore(root: string, args: string[], env: NodeJS.ProcessEnv): ChildProcess {
  return spawn(process.execPath, [...NODE_FLAGS, SMALL_YOUNG_HEAP, join(root, "src/main/index.ts"), ...args], {
    ...withPageSocket(env),
    // Relative paths on the command line refer to the folder in which the person has typed the command.
    cwd: process.env.INIT_CWD ?? process.cwd(),
    // Ctrl+C must reach this script alone: browser and runs end in the core's order.
    detached: process.platform !== "win32",
  });
}

function endOf(child: ChildProcess): Promise<[code: number | null, signal: NodeJS.Signals | null]> {
  return new Promise((resolve, reject) => {
    child.once("error", reject);
    child.once("exit", (code, signal) => resolve([code, signal]));
  });
}

/** A start script that was killed leaves its file behind. */
function removeForgottenStates(dataRoot: string): void {
  for (const name of readdirSync(dataRoot)) {
    const pid = STATE_FILE.exec(name)?.[1];
    if (pid && !isAlive(Number(pid))) rmSync(join(dataRoot, name), { force: true });
  }
}

function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}
