// Plays the end of the program at any file operation: it is left half done, and nothing after it reaches the disk.
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";

const { writeFileSync, rmSync, cpSync, readdirSync, statSync, truncateSync } = fs;

/** What each operation leaves behind when it is cut off. */
const CUT_OFF: Record<string, (...args: never[]) => void> = {
  writeFileSync(path: string, data: string | Uint8Array) {
    writeFileSync(path, data);
    truncateSync(path, Math.floor(data.length / 2));
  },
  cpSync(from: string, to: string, options: fs.CopySyncOptions) {
    cpSync(from, to, options);
    removeOneFile(to);
  },
  rmSync: removeOneFile,
  copyFileSync() {},
  renameSync() {},
  mkdirSync() {},
  chmodSync() {},
};

function removeOneFile(path: string): void {
  if (!statSync(path, { throwIfNoEntry: false })?.isDirectory()) return;
  const [file] = readdirSync(path).sort();
  if (file) rmSync(join(path, file), { recursive: true });
}

/** True when the job was cut off; false when it has fewer operations than that and got through. */
export async function crashAtOperation(number: number, job: () => unknown): Promise<boolean> {
  const real = Object.fromEntries(Object.keys(CUT_OFF).map((name) => [name, fs[name as keyof typeof fs]]));
  let operations = 0;
  for (const [name, cutOff] of Object.entries(CUT_OFF)) {
    const replacement = (...args: never[]) => {
      operations++;
      if (operations === number) cutOff(...args);
      if (operations >= number) throw new Error("the program has ended");
      return (real[name] as (...args: never[]) => unknown)(...args);
    };
    Object.assign(fs, { [name]: replacement });
  }
  syncBuiltinESMExports();
  try {
    await job();
  } catch (error) {
    if (operations < number) throw error;
  } finally {
    Object.assign(fs, real);
    syncBuiltinESMExports();
  }
  return operations >= number;
}
