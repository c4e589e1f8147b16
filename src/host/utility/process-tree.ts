// Ends a process with everything that it started, also what has a process group of its own.
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";

export function killProcessTree(pid: number): void {
  noteProcessTree(pid)();
}

/** Finds the tree now, since an orphan has no known parent, and gives the function that ends what is left of it. */
export function noteProcessTree(pid: number): () => void {
  if (process.platform === "win32") {
    return () => void spawnSync("taskkill", ["/PID", String(pid), "/T", "/F"], { windowsHide: true });
  }
  // The process itself comes last, as it may be this one.
  const members = [...descendantsOf(pid), pid];
  return () => {
    for (const member of members) {
      killQuietly(-member);
      killQuietly(member);
    }
  };
}

/** What is left of the group that a process has led. */
export function killProcessGroup(pid: number): void {
  if (process.platform !== "win32") killQuietly(-pid);
}

function killQuietly(target: number): void {
  try {
    process.kill(target, "SIGKILL");
  } catch {
    // The process has ended already, or leads no group.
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

/** What a thread has started, as most Linux kernels tell. To look through all processes would hold up the core. */
const childrenFile = (pid: number, thread: number | string) => `/proc/${pid}/task/${thread}/children`;

function readChildren(pid: number): number[] {
  // A process or a thread may end while it is looked at.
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
      // "PID (NAME) STATE PARENT …", where the name may hold anything.
      const [, parent] = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)!.split(" ");
      return [[pid, Number(parent)]];
    });
  });
}
