// Keeps the computer awake. The display may still be switched off and locked. The system ends this when the process
// ends for any reason.
import { spawn } from "node:child_process";
import { createRequire } from "node:module";
import type { SleepBlocker } from "./host.ts";

const ES_CONTINUOUS = 0x8000_0000;
const ES_SYSTEM_REQUIRED = 0x1;

/**
 * The computer stays awake as long as these programs run. `cat` ends when its input is closed, and `caffeinate` watches
 * this process.
 */
const COMMANDS: Partial<Record<NodeJS.Platform, string[]>> = {
  linux: ["systemd-inhibit", "--what=sleep", "--who=Velmora", "--why=Velmora is at work", "cat"],
  darwin: ["caffeinate", "-i", "-w", String(process.pid)],
};

export function blockSleep(platform: NodeJS.Platform, loadWindowsCall = loadSetThreadExecutionState): SleepBlocker {
  if (platform === "win32") return blockOnWindows(loadWindowsCall());
  const [program, ...args] = COMMANDS[platform] ?? [];
  if (!program) throw new Error(`There is no way to keep the computer awake on ${platform}`);
  const child = spawn(program, args, { stdio: ["pipe", "ignore", "ignore"] });
  let isHeld = true;
  const lose = (reason: string) => {
    if (isHeld) console.warn(`[host] the computer can't be kept awake: ${program} ${reason}`);
    isHeld = false;
  };
  child.on("error", (error) => lose(`could not be started (${error.message})`));
  child.on("exit", (code) => lose(`has ended with code ${code}`));
  child.unref();
  return {
    isHeld: () => isHeld,
    release() {
      isHeld = false;
      child.stdin.destroy();
      child.kill();
    },
  };
}

/** The state belongs to the thread that has set it, so it must be reset by the same one. */
function blockOnWindows(setThreadExecutionState: (state: number) => number): SleepBlocker {
  if (setThreadExecutionState(ES_CONTINUOUS + ES_SYSTEM_REQUIRED) === 0)
    throw new Error("Windows refused to stay awake");
  let isHeld = true;
  return {
    isHeld: () => isHeld,
    release() {
      if (isHeld) setThreadExecutionState(ES_CONTINUOUS);
      isHeld = false;
    },
  };
}

function loadSetThreadExecutionState(): (state: number) => number {
  const koffi: typeof import("koffi") = createRequire(import.meta.url)("koffi");
  return koffi.load("kernel32.dll").func("uint32 __stdcall SetThreadExecutionState(uint32 state)");
}
