// Ends a process and everything that it has started, even in other process groups.
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";

export function killProcessTree(pid: number): void {
  noteProcessTree(pid)();
}

/**
 * Finds all processes now, since they can't be found after their parent has ended. Returns a function that ends those
 * that are left.
 */
export function noteProcessTree(pid: number): () => void {
  if (process.platform === "win32") {
    return () => void spawnSync("taskkill", ["/PID", String(pid), "/T", "/F"], { windowsHide: true });
  }
  // The process itself comes last, since it may be the present one.
  const members = [...descendantsOf(pid), pid];
  return () => {
    for (const member of members) {
      killQuietly(-member);
      killQuietly(member);
    }
  };
}

/** Ends what is left of a process group after its first process has ended. */
export function killProcessGroup(pid: number): void {
  if (process.platform !== "win32") killQuietly(-pid);
}

function killQuietly(target: number): void {
  try {
    process.kill(target, "SIGKILL");
  } catch {
    // The process has already ended, or has no group of its own.
  }
}

function descendantsOf(pid: number): number[] {
  const childrenOf = existsSync(childrenFile(process.pid, process.pid)) ? readChildren : lookThroughAll();
  const found: number[] = [];
  for (const queue = [pid]; queue.length > 0; ) {
    const next = childrenOf(queue.shift()!);
    found.push(...next);
    queue.push(...next);
  }
  return found;
}

/**
 * The processes that a thread has started. Most Linux kernels provide this file. Searching all processes would block
 * the core.
 */
const childrenFile = (pid: number, thread: number | string) => `/proc/${pid}/task/${thread}/children`;

function readChildren(pid: number): number[] {
  // Processes and threads may end in the meantime.
  const threads = orNothing(() => readdirSync(`/proc/${pid}/task`));
  return threads.flatMap((thread) =>
    orNothing(() => readFileSync(childrenFile(pid, thread), "utf8").split(" ").filter(Boolean).map(Number)),
  );
}

function orNothing<Item>(read: () => Item[]): Item[] {
  try {
    return read();
  } catch {
    return [];
  }
}

function lookThroughAll(): (pid: number) => number[] {
  const children = Map.groupBy(listProcesses(), ([, parent]) => parent);
  return (pid) => (children.get(pid) ?? []).map(([child]) => child);
}

function listProcesses(): [pid: number, parent: number][] {
  if (process.platform !== "linux") {
    const { stdout } = spawnSync("ps", ["-A", "-o", "pid=,ppid="], { encoding: "utf8" });
    return stdout
      .trim()
      .split("\n")
      .map((line) => line.trim().split(/\s+/).map(Number) as [number, number]);
  }
  return readdirSync("/proc").flatMap((name) => {
    const pid = Number(name);
    if (!pid) return [];
    return orNothing(() => {
      // "PID (NAME) STATE PARENT …". The name may contain any characters.
      const [, parent] = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)!.split(" ");
      return [[pid, Number(parent)]];
    });
  });
}
