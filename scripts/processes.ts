// Finds running processes by their command or environment. Linux shows both as files; elsewhere nothing is found.
import { readdir, readFile } from "node:fs/promises";

export interface RunningProcess {
  pid: number;
  command: string;
}

/**
 * Finds processes whose environment contains "NAME=value". Processes inherit this from the one that has started them.
 */
export function findMarkedProcesses(mark: string): Promise<RunningProcess[]> {
  return findProcesses(async (read) => (await read("environ")).split("\0").includes(mark));
}

/** Finds processes by a text in their command line. This is the only way to find those of a browser. */
export function findProcessesByCommand(text: string): Promise<RunningProcess[]> {
  return findProcesses(async (read) => (await read("cmdline")).includes(text));
}

async function findProcesses(
  isWanted: (read: (file: string) => Promise<string>) => Promise<boolean>,
): Promise<RunningProcess[]> {
  const pids = (await readdir("/proc").catch(() => [])).map(Number).filter((pid) => pid > 0 && pid !== process.pid);
  const found = await Promise.all(
    pids.map(async (pid) => {
      // A process may end while it is looked at.
      const read = (file: string) => readFile(`/proc/${pid}/${file}`, "utf8").catch(() => "");
      if (!(await isWanted(read))) return [];
      return [{ pid, command: (await read("cmdline")).replaceAll("\0", " ").trim() }];
    }),
  );
  return found.flat();
}
