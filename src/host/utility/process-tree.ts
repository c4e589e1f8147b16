// Ends a process with everything that it started, also what has a process group of its own.
import { spawnSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";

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
    // It has ended already, or leads no group.
  }
}

function descendantsOf(pid: number): number[] {
  const children = Map.groupBy(listProcesses(), ([, parent]) => parent);
  const found: number[] = [];
  for (const queue = [pid]; queue.length > 0; ) {
    const next = (children.get(queue.shift()!) ?? []).map(([child]) => child);
    found.push(...next);
    queue.push(...next);
  }
  return found;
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
    try {
      // "PID (NAME) STATE PARENT …", where the name may hold anything.
      const [, parent] = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)!.split(" ");
      return [[pid, Number(parent)]];
    } catch {
      return [];
    }
  });
}
