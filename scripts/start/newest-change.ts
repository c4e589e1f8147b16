// When something below a path was last changed.
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";

/** Folders count too: their time tells of files that were added or removed. */
export async function newestChange(path: string): Promise<number> {
  const info = await stat(path).catch(() => null);
  if (!info) return 0;
  if (!info.isDirectory()) return info.mtimeMs;
  const entries = (await readdir(path)).filter((name) => name !== "node_modules" && name !== "dist");
  const changes = await Promise.all(entries.map((name) => newestChange(join(path, name))));
  return Math.max(info.mtimeMs, ...changes);
}
