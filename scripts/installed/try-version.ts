// Starts a new version in place of the running one. It becomes the current one only when its start-up has come to its end.
import { spawn } from "node:child_process";
import { join } from "node:path";
import { START_DONE } from "../../src/host/start-state.ts";
import { killProcessTree } from "../../src/host/utility/process-tree.ts";
import {
  folderOfVersion,
  markAsFailed,
  nodeProgram,
  START_SCRIPT,
  setCurrentVersion,
} from "../../src/main/lib/updater/installation.ts";
import { withPageSocket } from "../start/page-socket.ts";
import { onAskedToEnd } from "../start/program.ts";

/** Its exit code, once it has ended. A person who merely quits it early marks nothing. */
export async function tryVersion(home: string, version: string, patienceMs = 120_000): Promise<number | "failed"> {
  const folder = folderOfVersion(home, version);
  const child = spawn(join(folder, nodeProgram()), [join(folder, START_SCRIPT)], withPageSocket(process.env));
  let isOnTrial = true;
  const silence = setTimeout(() => child.pid && killProcessTree(child.pid), patienceMs);
  const endTrial = () => {
    isOnTrial = false;
    clearTimeout(silence);
  };
  child.on("message", (message) => {
    if (message !== START_DONE || !isOnTrial) return;
    endTrial();
    try {
      setCurrentVersion(home, version);
    } catch (error) {
      console.error(`Version ${version} runs, but the launcher will go on starting the old one:`, error);
    }
  });
  using _asked = onAskedToEnd(() => {
    endTrial();
    if (child.connected) child.disconnect();
  });
  const code = await new Promise<number>((resolve) => {
    child.once("error", () => resolve(1));
    child.once("exit", (exitCode) => resolve(exitCode ?? 1));
  });
  clearTimeout(silence);
  if (code === 0 || !isOnTrial) return code;
  try {
    markAsFailed(home, version);
  } catch (error) {
    // An administrator may have installed it, whose program has fetched the new version.
    console.warn(`Version ${version} can't be marked as failed:`, error);
  }
  return "failed";
}
