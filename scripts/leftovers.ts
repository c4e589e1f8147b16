// Finds and ends processes that tests left running: those whose environment holds a mark of the test run. Linux shows the
// environment of a process as a file; elsewhere nothing is found.
import { readdir, readFile } from "node:fs/promises";

export interface Leftover {
  pid: number;
  command: string;
}

export async function findMarkedProcesses(mark: string): Promise<Leftover[]> {
  const pids = (await readdir("/proc").catch(() => [])).map(Number).filter((pid) => pid > 0 && pid !== process.pid);
  const found = await Promise.all(
    pids.map(async (pid) => {
      // A process may end while it is looked at.
      const read = (name: string) => readFile(`/proc/${pid}/${name}`, "utf8").catch(() => "");
      if (!(await read("environ")).split("\0").includes(mark)) return [];
      return [{ pid, command: (await read("cmdline")).replaceAll("\0", " ").trim() }];
    }),
  );
  return found.flat();
}
