// When something below a path was last changed. Each start waits for this, and for many small files the blocking functions
// are several times as fast as the others.
import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";

/** Folders count too: their time tells of files that were added or removed. */
export function newestChange(path: string): number {
  const info = statSync(path, { throwIfNoEntry: false });
  if (!info) return 0;
  if (!info.isDirectory()) return info.mtimeMs;
  const entries = readdirSync(path).filter((name) => name !== "node_modules" && name !== "dist");
  return Math.max(info.mtimeMs, ...entries.map((name) => newestChange(join(path, name))));
}

/** Whether something was built after the last change. A build that was made while the clock was ahead doesn't count. */
export const isFresh = (built: number, changed: number): boolean => built > changed && built <= Date.now();
