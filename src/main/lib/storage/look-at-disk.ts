// Looks at disks and shares from other processes, one for each, since such a process can be ended if no answer comes.
import { setTimeout as pause, setImmediate } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { Child } from "../../../host/host.ts";
import { utility } from "../../../host/utility/utility.ts";

const ENTRY = fileURLToPath(new URL("../../../utility/disk-process.ts", import.meta.url));
/** Who doesn't work, but only shows something, waits no longer for an answer. */
const SILENT_MS = 3000;
/** A process that isn't needed any more ends after this time. */
const IDLE_MS = 60_000;

interface DiskProcess {
  child: Child;
  ready: Promise<unknown>;
  ended: Promise<void>;
  isGivenUp: boolean;
  idle?: NodeJS.Timeout;
}

const processes = new Map<string, DiskProcess>();

/**
 * Whether the disk answers in this time, and without an error. Wait for the answer before the next question. `onSilent` is
 * called if it takes longer than usual.
 */
export async function lookAtDisk(disk: string, limitMs: number, onSilent?: () => void): Promise<boolean> {
  const last = processes.get(disk);
  // A hanging look may outlive the order to end its process. Another process would hang as well.
  if (last?.isGivenUp) await last.ended;
  const current = processes.get(disk) ?? startProcess(disk);
  const { child, ready, ended } = current;
  clearTimeout(current.idle);
  const giveUp = () => {
    current.isGivenUp = true;
    child.kill();
  };
  await Promise.race([ready, ended]);
  const answer = nextMessage(child);
  child.post(disk);
  // If the core itself was held meanwhile, the answer may be here, but not heard yet.
  const late = (ms: number) => pause(ms, undefined, { ref: false }).then(() => setImmediate());
  if (onSilent) void late(SILENT_MS).then(onSilent);
  const isThere = await Promise.race([answer, ended, late(limitMs)]);
  if (isThere === undefined) giveUp();
  else current.idle = setTimeout(giveUp, IDLE_MS).unref();
  return isThere === true;
}

function startProcess(disk: string): DiskProcess {
  const env = process.env as Record<string, string>;
  const child = utility.fork(ENTRY, { name: "Velmora Disk", env, isSilent: true });
  const ended = new Promise<void>((resolve) => {
    const end = () => {
      processes.delete(disk);
      resolve();
    };
    child.on("exit", end);
    child.on("error", end);
  });
  const started = { child, ready: nextMessage(child), ended, isGivenUp: false };
  processes.set(disk, started);
  return started;
}

function nextMessage(child: Child): Promise<unknown> {
  return new Promise((resolve) => {
    const off = child.on("message", (value) => {
      off();
      resolve(value);
    });
  });
}
