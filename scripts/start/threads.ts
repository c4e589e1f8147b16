// Sees to it that the code of threads is translated before the first one starts. Node.js crashes now and then when several
// threads of a process load its translator for TypeScript, and none loads it for files in the compile cache.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { utimesSync, writeFileSync } from "node:fs";
import { getCompileCacheDir } from "node:module";
import { join } from "node:path";
import "../../src/host/compile-cache.mjs";
import { NODE_FLAGS } from "../../src/host/node-flags.ts";
import { newestChange } from "./newest-change.ts";

const SOURCES = ["packages", "services/local", "src", "package-lock.json"];

/** The sources of an installed build never change. */
export async function prepareThreads(root: string, sources = SOURCES): Promise<void> {
  const cache = getCompileCacheDir();
  // Nothing can be kept.
  if (!cache) return;
  const marker = join(cache, "threads");
  const begun = new Date();
  if (newestChange(marker) > Math.max(0, ...sources.map((path) => newestChange(join(root, path))))) return;
  const script = join(root, "scripts/start/translate-threads.mjs");
  try {
    const [code] = await once(spawn(process.execPath, [...NODE_FLAGS, script], { stdio: "inherit" }), "exit");
    if (code !== 0) return;
    writeFileSync(marker, "");
    utimesSync(marker, begun, begun);
  } catch (error) {
    // Without it, the program works the same, but for a rare crash.
    console.warn("The code of threads can't be translated ahead:", error);
  }
}
