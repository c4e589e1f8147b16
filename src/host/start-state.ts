// What stays when the program starts itself again. The start script creates this file and passes its path to each core.
// Without the script there is no file, and nothing is kept.
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { renameWhenFree } from "./busy-files.ts";

export interface StartState {
  /** Requests a restart with these arguments. The start script removes it then. */
  relaunch?: string[];
  /** Requests a restart with this version, which is already installed. */
  switchTo?: string;
  /** The core has quit in order, although it was killed at last. */
  hasQuit?: boolean;
  /** The version that was tried last and did not start. */
  failedVersion?: string;
  /** The two secrets of a page that was opened by hand: its cookie, and what it keeps in its storage. */
  pageSession?: string;
  pageKey?: string;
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

/** Returns false if there is no start script. */
export function updateStartState(change: StartState, env: NodeJS.ProcessEnv = process.env): boolean {
  const file = env.VELMORA_START_STATE;
  if (!file) return false;
  const aside = `${file}.new`;
  writeFileSync(aside, JSON.stringify({ ...readStartState(env), ...change }), { mode: 0o600 });
  renameWhenFree(aside, file);
  return true;
}

/** Adds the variables that the start script only knows after it has started this process. */
export async function completeEnvironment(): Promise<void> {
  if (!process.env.VELMORA_START_STATE || !process.connected) return;
  const [variables] = await once(process, "message");
  Object.assign(process.env, variables);
}

/**
 * The variable that names the descriptors of the kept sockets for pages, and the message with which a core gives each of
 * them to the start script.
 */
export const PAGE_SOCKET = "VELMORA_PAGE_SOCKET";

/** Sent to the start scripts when the start has succeeded. Only then does a new version become the current one. */
export const START_DONE = "start-done";

export function reportStartDone(): void {
  if (process.env.VELMORA_START_STATE && process.connected) process.send?.(START_DONE, undefined, undefined, () => {});
}
