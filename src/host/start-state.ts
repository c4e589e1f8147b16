// What outlives a relaunch of the program: the start script keeps this file while it runs, and names it to every core that
// it starts. A core that was started by hand has no such file; for it nothing is kept.
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { renameWhenFree } from "./busy-files.ts";

export interface StartState {
  /** Wish to start again after the end, with these arguments. The start script takes it out when it obeys. */
  relaunch?: string[];
  /** Wish to go on with this version, which lies ready beside the running one. */
  switchTo?: string;
  /** The version that was just tried and did not start. */
  failedVersion?: string;
  /** Secret by which a page that was opened by hand is known again. */
  pageSession?: string;
}

export function readStartState(env: NodeJS.ProcessEnv = process.env): StartState {
  const file = env.VELMORA_START_STATE;
  if (!file) return {};
  try {
    return JSON.parse(readFileSync(file, "utf8")) as StartState;
  } catch (error) {
    console.warn("[host] the start script's state cannot be read:", error);
    return {};
  }
}

/** False when no start script runs that could use it. */
export function updateStartState(change: StartState, env: NodeJS.ProcessEnv = process.env): boolean {
  const file = env.VELMORA_START_STATE;
  if (!file) return false;
  const aside = `${file}.new`;
  writeFileSync(aside, JSON.stringify({ ...readStartState(env), ...change }), { mode: 0o600 });
  renameWhenFree(aside, file);
  return true;
}

/** Takes over the variables that the start script learns only while the program starts already. */
export async function completeEnvironment(): Promise<void> {
  if (!process.env.VELMORA_START_STATE || !process.connected) return;
  const [variables] = await once(process, "message");
  Object.assign(process.env, variables);
}

/** Sent up the line of start scripts. A new version becomes the current one only after this word. */
export const START_DONE = "start-done";

export function reportStartDone(): void {
  if (process.env.VELMORA_START_STATE && process.connected) process.send?.(START_DONE, undefined, undefined, () => {});
}
